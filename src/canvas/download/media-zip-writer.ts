/**
 * Builds a ZIP archive in memory. One pass over the entries puts header, name and data into one
 * list and the matching directory record into another, while `offset` tracks where the next header
 * will start. The directory and the end record follow the data in the Blob. Numbers travel as
 * pairs of width and value, which `record` lays out with the lowest byte first.
 */
interface ZipEntry {
  name: string;
  data: Uint8Array<ArrayBuffer>;
}

/**
 * The largest values that fields of 16 and 32 bits can hold. A DataView drops higher bits without
 * an error, so 65,536 entries would be stored as 0.
 */
const MOST_ENTRIES = 0xffff;
const MOST_BYTES = 0xffffffff;
const VERSION = 20;
const UTF8_NAMES = 0x0800;
const END_LENGTH = 22;

/** Writes a ZIP archive without compression, since pictures and clips are compressed already. */
export function MediaZipWriter(entries: readonly ZipEntry[], date = new Date()): Blob {
  if (entries.length > MOST_ENTRIES) throw new Error('ZIP contains too many entries.');
  if (new Set(entries.map(({ name }) => name)).size < entries.length) {
    throw new Error('ZIP entry names must be unique.');
  }
  const files: Uint8Array<ArrayBuffer>[] = [];
  const directory: Uint8Array<ArrayBuffer>[] = [];
  let offset = 0;
  for (const { name, data } of entries) {
    const nameBytes = new TextEncoder().encode(name.replaceAll('\\', '/'));
    if (nameBytes.length > 0xffff) throw new Error('ZIP filename is too long.');
    if (data.length > MOST_BYTES || offset > MOST_BYTES) throw new Error('ZIP entry is too large.');
    // This part is the same in the file's own header and in the archive's directory.
    const description: Field[] = [
      ...u16(VERSION, UTF8_NAMES, 0, dosTime(date), dosDate(date)),
      ...u32(crc32(data), data.length, data.length),
      ...u16(nameBytes.length, 0),
    ];
    files.push(record([...u32(0x04034b50), ...description]), nameBytes, data);
    directory.push(
      record([
        ...u32(0x02014b50),
        ...u16(VERSION),
        ...description,
        ...u16(0, 0, 0),
        ...u32(0, offset),
      ]),
      nameBytes,
    );
    // The fixed header takes 30 bytes: 4 for the signature, 10 for version to date, 12 for
    // checksum and sizes, 4 for the two lengths. A name of 5 bytes with 100 bytes of data moves
    // the offset by 135.
    offset += 30 + nameBytes.length + data.length;
    if (offset > MOST_BYTES) throw new Error('ZIP archive is too large.');
  }
  const directoryLength = directory.reduce((sum, { length }) => sum + length, 0);
  if (offset + directoryLength + END_LENGTH > MOST_BYTES) {
    throw new Error('ZIP archive is too large.');
  }
  const end = record([
    ...u32(0x06054b50),
    ...u16(0, 0, entries.length, entries.length),
    ...u32(directoryLength, offset),
    ...u16(0),
  ]);
  return new Blob([...files, ...directory, end], { type: 'application/zip' });
}

type Field = readonly [bytes: 2 | 4, value: number];

const u16 = (...values: number[]) => values.map((value): Field => [2, value]);
const u32 = (...values: number[]) => values.map((value): Field => [4, value]);

function record(fields: readonly Field[]) {
  const view = new DataView(new ArrayBuffer(fields.reduce((sum, [bytes]) => sum + bytes, 0)));
  let offset = 0;
  for (const [bytes, value] of fields) {
    if (bytes === 2) view.setUint16(offset, value, true);
    else view.setUint32(offset, value, true);
    offset += bytes;
  }
  return new Uint8Array(view.buffer);
}

/**
 * Seven bits hold the years since 1980, hence the range up to 2107. 5 March 2024 gives 44 << 9 | 3
 * << 5 | 5, which is 22629.
 */
const dosDate = (date: Date) =>
  ((Math.min(2107, Math.max(1980, date.getFullYear())) - 1980) << 9) |
  ((date.getMonth() + 1) << 5) |
  date.getDate();

/**
 * Five bits are left for the seconds, so they are stored in steps of two: 59 becomes 29.
 */
const dosTime = (date: Date) =>
  (date.getHours() << 11) | (date.getMinutes() << 5) | Math.floor(date.getSeconds() / 2);

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let crc = byte;
  for (let bit = 0; bit < 8; bit += 1) crc = crc & 1 ? (crc >>> 1) ^ 0xedb88320 : crc >>> 1;
  return crc;
});

function crc32(data: Uint8Array) {
  let crc = 0xffffffff;
  for (const byte of data) crc = (crc >>> 8) ^ (CRC_TABLE[(crc ^ byte) & 0xff] as number);
  // `^` gives a signed number; `>>> 0` makes it unsigned again. Empty data gives 0.
  return (crc ^ 0xffffffff) >>> 0;
}
