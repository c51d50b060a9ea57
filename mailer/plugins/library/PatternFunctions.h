#pragma once

// The regular-expression functions for libraries. They have the arguments, option bits and results of PCRE
// 6.2, and run on PCRE2. A pattern is one block of memory, which the library frees with free().
namespace mailer::plugins {

void* CompilePattern(const char* pattern, int options, const char** error, int* errorOffset,
                     const unsigned char* tables);
int ExecutePattern(const void* pattern, const void* study, const char* subject, int length, int start,
                   int options, int* offsets, int offsetCount);
// Returns null without an error, which means that studying gains nothing.
void* StudyPattern(const void* pattern, int options, const char** error);
const char* PatternVersion();
int GetPatternInfo(const void* pattern, const void* study, int what, void* where);

}
