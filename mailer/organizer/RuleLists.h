#pragma once

#include <bitset>
#include <string_view>
#include <vector>

// The comma-separated lists of a time frame. Invalid items are dropped.
namespace mailer::organizer {

// Reads a mask such as "*/15,22-2" over the values below `size`. A mask without any item has all of them.
std::bitset<64> ReadMask(std::string_view text, int size);

// An item such as "15", "-1", "MO" or "-1FR".
struct ListItem {
    int value = 0;
    bool isFromEnd = false;
    int weekDay = 0; // 1 is Monday; 0 for none
};
std::vector<ListItem> ReadList(std::string_view text);

}
