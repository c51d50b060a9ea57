#pragma once

#include <sys/un.h>

#include <filesystem>
#include <string>
#include <string_view>

// The sockets through which other processes of this user reach the running program.
namespace mailer {

// Returns the socket of the instance that uses this data folder, in a folder that only this user can enter.
// Returns an empty path if there is no such folder.
std::filesystem::path SocketFileOf(const std::filesystem::path& dataFolder);

// Returns false if the path is empty or too long.
bool MakeAddress(const std::filesystem::path& path, sockaddr_un& address);

bool IsThisUser(int socket);
// Makes each read and write fail after a few seconds without progress.
void LimitWaiting(int socket);
bool SendAll(int socket, std::string_view bytes);
bool ReceiveExactly(int socket, std::string& bytes, std::size_t size);

}
