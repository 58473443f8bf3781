import { joined } from "./messages.ts";

interface PackedFile {
  /** In the encoding of an old Windows, or as a text for one that knows Unicode. */
  name: Buffer | string;
  content: Buffer;
}

/** The file into which Outlook packs others. */
export function winmail(files: PackedFile[]): Buffer {
  const version = attribute(1, 0x00089006, number(0x00010000));
  const signature = joined([number(0x223e9f78), Buffer.from([1, 0])]);
  return joined([signature, version, ...files.map(packed)]);
}

function packed({ name, content }: PackedFile): Buffer {
  const [kind, bytes] =
    typeof name === "string"
      ? ([0x1f, Buffer.from(`${name}\0`, "utf16le")] as const)
      : ([0x1e, joined([name, "\0"])] as const);
  const properties = [
    // A number, a named text, and the long name.
    joined([number(0x37050003), number(1)]),
    joined([
      number(0x8001001e),
      Buffer.alloc(16),
      number(1),
      text(Buffer.from("own", "utf16le")),
      number(1),
      text(Buffer.from("x\0")),
    ]),
    joined([number(0x37070000 + kind), number(1), text(bytes)]),
  ];
  return joined([
    attribute(2, 0x00069002, Buffer.alloc(14)),
    attribute(2, 0x00018010, Buffer.from("LONGNA~1.XLS\0")),
    attribute(2, 0x0006800f, content),
    attribute(2, 0x00069005, joined([number(properties.length), ...properties])),
  ]);
}

function attribute(level: number, id: number, value: Buffer): Buffer {
  const checksum = value.reduce((sum, byte) => (sum + byte) & 0xffff, 0);
  return joined([
    Buffer.from([level]),
    number(id),
    number(value.length),
    value,
    number(checksum).subarray(0, 2),
  ]);
}

/** Filled up to a multiple of four. */
function text(bytes: Buffer): Buffer {
  return joined([number(bytes.length), bytes, Buffer.alloc(-bytes.length & 3)]);
}

function number(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}
