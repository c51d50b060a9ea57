/*
 * Runs the application and calls ReportLeftActions() only after the temporary Application has been
 * destroyed.
 */
#include "app/Application.h"
#include "core/tasks/MailAction.h"

int main(int argc, char** argv) {
    const int code = mailer::Application(argc, argv).Run();
    mailer::ReportLeftActions();
    return code;
}
