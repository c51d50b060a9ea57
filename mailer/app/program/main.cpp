#include "app/Application.h"

int main(int argc, char** argv) { return mailer::Application(argc, argv).Run(); }
