// The four-pointed star in the tray, drawn here as a PNG.
import { crc32, deflateSync } from 'node:zlib';

export type Colour = readonly [red: number, green: number, blue: number];

const SIZE = 44;
const SIGNATURE = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
const EIGHT_BIT_RGBA = [8, 6, 0, 0, 0];

function chunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const [length, crc] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  crc.writeUInt32BE(crc32(named));
  return Buffer.concat([length, named, crc]);
}

const CENTRE = (SIZE - 1) / 2;
const REACH = Math.sqrt(0.46 * SIZE);

/** How opaque the star is at a point: an astroid with a soft edge half a unit wide. */
function opacity(x: number, y: number): number {
  const beyond = Math.sqrt(Math.abs(x - CENTRE)) + Math.sqrt(Math.abs(y - CENTRE)) - REACH;
  return Math.round(255 * Math.min(1, Math.max(0, 1 - beyond / 0.5)));
}

/** Draws the star. `colourAt` gives the colour of each column. */
export function sparklePng(colourAt: (x: number) => Colour): Buffer {
  const row = 1 + 4 * SIZE;
  const pixels = Buffer.alloc(SIZE * row);
  for (let x = 0; x < SIZE; x++) {
    const [red, green, blue] = colourAt(x);
    for (let y = 0; y < SIZE; y++) {
      const at = y * row + 1 + 4 * x;
      pixels[at] = red;
      pixels[at + 1] = green;
      pixels[at + 2] = blue;
      pixels[at + 3] = opacity(x, y);
    }
  }
  const header = Buffer.alloc(8);
  header.writeUInt32BE(SIZE);
  header.writeUInt32BE(SIZE, 4);
  return Buffer.concat([
    SIGNATURE,
    chunk('IHDR', Buffer.concat([header, Buffer.from(EIGHT_BIT_RGBA)])),
    chunk('IDAT', deflateSync(pixels)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

const TILE: Colour[] = [
  [0x4f, 0xcf, 0x70],
  [0xfa, 0xd6, 0x48],
  [0xa7, 0x67, 0xe5],
  [0x12, 0xbc, 0xfe],
];

/** Draws the colourful star. `shift` moves the colours along: by a whole 1, they stand where they stood. */
export function colourfulMark(shift: number): Buffer {
  return sparklePng((x) => {
    const place = ((x / SIZE + shift) % 1) * TILE.length;
    const from = TILE[Math.floor(place)] as Colour;
    const to = TILE[(Math.floor(place) + 1) % TILE.length] as Colour;
    const mix = (one: number, other: number) => Math.round(one + (other - one) * (place % 1));
    return [mix(from[0], to[0]), mix(from[1], to[1]), mix(from[2], to[2])];
  });
}

const ALARM: Colour = [0xff, 0x3b, 0x30];
export const alarmMark = () => sparklePng(() => ALARM);
