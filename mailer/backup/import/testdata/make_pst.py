"""Writes outlook.pst: an Outlook data file in the 64-bit format, with two messages and a contact."""
import pathlib
import zlib
from struct import pack, unpack

TEXT, BINARY, LONG, FLAG, TIME = 0x1F, 0x102, 0x03, 0x0B, 0x40  # the low half of a property tag
TABLE_CELL = {TEXT: 4, BINARY: 4, LONG: 4, FLAG: 1}
ROW_ID, ROW_VERSION = 0x67F20003, 0x67F30003


def checksum(data):
    return zlib.crc32(data, 0xFFFFFFFF) ^ 0xFFFFFFFF


def signature(offset, block):
    mixed = offset ^ block
    return (mixed >> 16 ^ mixed) & 0xFFFF


class Heap:
    """The small allocations within one node."""

    def __init__(self, kind):
        self.kind, self.parts = kind, []

    def add(self, data):
        self.parts.append(data)
        return len(self.parts) << 5

    def add_value(self, kind, value):
        if kind in (LONG, FLAG):
            return int(value)
        return self.add(pack("<Q", value) if kind == TIME else value.encode("utf-16-le") if kind == TEXT else value)

    def to_bytes(self, root):
        offsets = [12]
        for part in self.parts:
            offsets.append(offsets[-1] + len(part))
        size = offsets[-1] + offsets[-1] % 2
        data = pack("<HBBI4x", size, 0xEC, self.kind, root) + b"".join(self.parts)
        return data.ljust(size, b"\0") + pack(f"<HH{len(offsets)}H", len(self.parts), 0, *offsets)


def properties(values):
    heap = Heap(0xBC)
    root = heap.add(b"")
    records = [pack("<HHI", tag >> 16, tag & 0xFFFF, heap.add_value(tag & 0xFFFF, value))
               for tag, value in sorted(values.items())]
    heap.parts[0] = pack("<BBBBI", 0xB5, 2, 6, 0, heap.add(b"".join(records)))
    return heap.to_bytes(root)


def table(tags, rows):
    """Each row is its id and its values. The columns of one byte come last."""
    heap = Heap(0x7C)
    root, index = heap.add(b""), heap.add(b"")
    columns, end = {}, 0
    for tag in sorted([ROW_ID, ROW_VERSION, *tags], key=lambda tag: TABLE_CELL[tag & 0xFFFF] == 1):
        columns[tag] = end
        end += TABLE_CELL[tag & 0xFFFF]
    longs = sum(4 for tag in columns if TABLE_CELL[tag & 0xFFFF] == 4)
    width = end + (len(columns) + 7) // 8
    data = bytearray()
    for number, (row_id, values) in enumerate(rows):
        row = bytearray(width)
        for bit, (tag, at) in enumerate(columns.items()):
            value = {ROW_ID: row_id, ROW_VERSION: number + 1, **values}.get(tag)
            if value is not None:
                size = TABLE_CELL[tag & 0xFFFF]
                row[at:at + size] = heap.add_value(tag & 0xFFFF, value).to_bytes(size, "little")
                row[end + bit // 8] |= 0x80 >> bit % 8
        data += row
    ids = b"".join(pack("<II", row_id, number) for number, (row_id, _) in enumerate(rows))
    heap.parts[1] = pack("<BBBBI", 0xB5, 4, 4, 0, heap.add(ids) if rows else 0)
    described = sorted((tag, at, TABLE_CELL[tag & 0xFFFF], bit) for bit, (tag, at) in enumerate(columns.items()))
    heap.parts[0] = pack("<BBHHHHIII", 0x7C, len(columns), longs, longs, end, width, index,
                         heap.add(bytes(data)) if rows else 0, 0) + b"".join(pack("<IHBB", *each) for each in described)
    return heap.to_bytes(root)


class DataFile:
    def __init__(self):
        self.data, self.blocks, self.nodes, self.next_block = bytearray(1024), [], [], 4

    def new_block(self):
        self.next_block += 4
        return self.next_block - 4

    def add_block(self, data, is_internal=False):
        block, at = self.new_block() | 2 * is_internal, len(self.data)
        self.data += data + bytes(-(len(data) + 16) % 64)
        self.data += pack("<HHIQ", len(data), signature(at, block), checksum(data), block)
        self.blocks.append(pack("<QQHHI", block, at, len(data), 2, 0))
        return block

    def add_node(self, node, parent, data, below=()):
        entries = b"".join(pack("<QQQ", number, self.add_block(each), 0) for number, each in sorted(below))
        sub = self.add_block(pack("<BBHI", 2, 0, len(below), 0) + entries, True) if below else 0
        self.nodes.append(pack("<QQQII", node, self.add_block(data), sub, parent, 0))

    def add_page(self, kind, entries, level=0):
        self.data += bytes(-len(self.data) % 512)
        block, at, size = self.new_block(), len(self.data), len(entries[0])
        page = b"".join(entries).ljust(488, b"\0") + pack("<BBBB4x", len(entries), 488 // size, size, level)
        self.data += page + pack("<BBHIQ", kind, kind, signature(at, block), checksum(page), block)
        return entries[0][:8] + pack("<QQ", block, at)

    def add_tree(self, kind, entries):
        entries.sort(key=lambda entry: unpack("<Q", entry[:8]))
        count = 488 // len(entries[0])
        pages = [self.add_page(kind, entries[at:at + count]) for at in range(0, len(entries), count)]
        return (pages[0] if len(pages) == 1 else self.add_page(kind, pages, 1))[8:]

    def to_bytes(self):
        trees = self.add_tree(0x81, self.nodes) + self.add_tree(0x80, self.blocks)
        header = pack("<2sHHBBII", b"SM", 23, 19, 1, 1, 0, 0) + pack("<QQI", 0, self.next_block, 1)
        header += pack("<I", 1024) * 32 + pack("<QIQQQQ", 0, 0, len(self.data), 0, 0, 0) + trees
        header += pack("<BBHI", 2, 0, 0, 0) + b"\xFF" * 256 + pack("<BBHQ", 0x80, 0, 0, self.next_block)
        start = b"!BDN" + pack("<I", checksum(header[:471])) + header + pack("<I", checksum(header))
        return start + bytes(self.data[len(start):])


ROOT, TOP, INBOX, CONTACTS = 0x122, 0x8022, 0x8042, 0x8062
STORE_KEY = b"0123456789abcdef"
NAME, CLASS, SUBJECT, BODY, FLAGS = 0x3001001F, 0x001A001F, 0x0037001F, 0x1000001F, 0x0E070003
SENDER, SENDER_TYPE, SENDER_ADDRESS = 0x0C1A001F, 0x0C1E001F, 0x0C1F001F
FILE_NAME, METHOD, CONTENT, SIZE = 0x3704001F, 0x37050003, 0x37010102, 0x0E200003
SENT, ARRIVED = 0x00390040, 0x0E060040
MARCH = (1583230520 + 11644473600) * 10**7  # 3 March 2020, 10:15:20 UTC
file = DataFile()


def add_folder(node, parent, name, folders=(), messages=(), kind="IPF.Note"):
    file.add_node(node, parent, properties({NAME: name, 0x36020003: len(messages), 0x3613001F: kind}))
    for number, ids in ((0xD, folders), (0xE, messages), (0xF, ())):
        file.add_node(node & ~31 | number, 0, table([NAME], [(each, {}) for each in ids]))


def add_message(node, parent, values, recipients=(), files=()):
    people = [(number, {0x0C150003: kind, NAME: name, 0x3002001F: "SMTP", 0x3003001F: address})
              for number, (kind, name, address) in enumerate(recipients)]
    parts = [(0x8025 + 32 * number, {SIZE: len(content), FILE_NAME: name, METHOD: 1})
             for number, (name, content) in enumerate(files)]
    below = [(0x692, table([0x0C150003, NAME, 0x3002001F, 0x3003001F], people)),
             (0x671, table([SIZE, FILE_NAME, METHOD], parts))]
    below += [(number, properties({**row, CONTENT: content}))
              for (number, row), (_, content) in zip(parts, files)]
    file.add_node(node, parent, properties({CLASS: "IPM.Note", **values}), below)


file.add_node(0x21, 0, properties({
    NAME: "Old mail", 0x0FF90102: STORE_KEY, 0x35E00102: bytes(4) + STORE_KEY + pack("<I", TOP)}))
# The property 0x8000 is the first e-mail address of a contact.
file.add_node(0x61, 0, properties({
    0x00010003: 251, 0x00020102: bytes.fromhex("0420060000000000c000000000000046"),
    0x00030102: pack("<IHH", 0x8083, 3 << 1, 0), 0x00040102: pack("<I", 4) + b"x\0y\0"}))
add_folder(ROOT, ROOT, "", folders=[TOP])
add_folder(TOP, ROOT, "Top of Outlook data file", folders=[INBOX, CONTACTS])
add_folder(INBOX, TOP, "Inbox", messages=[0x200024, 0x200044])
add_folder(CONTACTS, TOP, "Contacts", messages=[0x200064], kind="IPF.Contact")
add_message(0x200024, INBOX,
            {SUBJECT: "Gr\u00FC\u00DFe", SENDER: "Bob", SENDER_TYPE: "SMTP", SENDER_ADDRESS: "bob@x.org",
             BODY: "It costs 5 \u20AC.\r\n", FLAGS: 1, SENT: MARCH, ARRIVED: MARCH + 60 * 10**7},
            recipients=[(1, "Ann", "ann@x.org"), (2, "Cy", "cy@x.org")],
            files=[("plan.txt", b"the plan"), ("bytes.bin", bytes(range(256)))])
# The subject starts with a mark and the length of its "Re: ".
add_message(0x200044, INBOX, {SUBJECT: "\x01\x05Re: Two", SENDER: "Bob", BODY: "Second\r\n", FLAGS: 0, SENT: MARCH})
add_message(0x200064, CONTACTS, {CLASS: "IPM.Contact", NAME: "Eva", 0x8000001F: "eva@x.org"})
pathlib.Path(__file__).with_name("outlook.pst").write_bytes(file.to_bytes())
