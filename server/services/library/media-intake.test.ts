/*
 * Makes small pictures, films and sounds, passes them through `makeUsable` and examines the file
 * that comes back. Samples lie in a new folder for each test, and results that need a new file go
 * to its `work` folder. The checks cover the format, the colours, the removal of places and camera
 * notes, and the refusal of unusable content. Some tests point FFMPEG_PATH at nothing to see what
 * still works without FFmpeg, and `afterEach` restores the environment even if a test fails.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { crc32 } from 'node:zlib';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MediaKind } from '../../../shared/media-types.ts';
import { film, record, tone } from '../../testing/media-samples.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { readRecording } from '../../utils/ffmpeg.ts';
import { makeUsable } from './media-intake.ts';

let folder: string;
const inFolder = (name: string) => join(folder, name);
beforeEach(() => {
  folder = temporaryFolder('media-intake');
  mkdirSync(inFolder('work'));
});
afterEach(() => {
  vi.unstubAllEnvs();
});

const receive = (name: string, kind: MediaKind) =>
  makeUsable(kind, inFolder(name), inFolder('work'));
const plain = (width = 40, height = 20, background = 'red') =>
  sharp({ create: { width, height, channels: 3, background } });
/**
 * Half transparent, which a JPEG can't store.
 */
const glass = () =>
  sharp({
    create: { width: 9, height: 9, channels: 4, background: { r: 0, g: 0, b: 0, alpha: 0.5 } },
  });

const GPS = { IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '51/1 30/1 0/1' } };
const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" width="20" height="10"/>';

// All samples are named `x`, without an extension, so the format can only be recognised by the
// content.
test.each([
  {
    what: 'a PNG that calls itself JPEG',
    make: () => plain().png().toFile(inFolder('x')),
    extension: 'png',
  },
  { what: 'an AVIF', make: () => plain().avif().toFile(inFolder('x')), extension: 'jpg' },
  {
    what: 'a transparent AVIF',
    make: () => glass().avif().toFile(inFolder('x')),
    extension: 'png',
  },
  { what: 'a TIFF', make: () => plain().tiff().toFile(inFolder('x')), extension: 'png' },
  {
    what: 'a bitmap',
    make: async () =>
      record(...film('red'), '-frames:v', '1', '-c:v', 'bmp', '-f', 'image2', inFolder('x')),
    extension: 'png',
  },
  {
    what: 'a drawing',
    // A byte order mark and an XML declaration precede the `svg` element, so it is not at the very
    // start of the file.
    make: async () => writeFileSync(inFolder('x'), `\ufeff<?xml version="1.0"?>${DRAWING}`),
    extension: 'png',
  },
])('$what becomes a usable .$extension', async ({ make, extension }) => {
  await make();
  const usable = await receive('x', 'image');
  expect(usable.extension).toBe(extension);
  const { format } = await sharp(usable.path).metadata();
  // sharp calls the format 'jpeg' where the extension is 'jpg'.
  expect(format).toBe(extension === 'jpg' ? 'jpeg' : extension);
});

test('a phone photo arrives upright, without its place and in its own colours', async () => {
  // Orientation 6 asks viewers to turn the picture by a quarter, so 40 × 20 stored pixels must
  // arrive as 20 × 40.
  const photo = plain(40, 20, '#0f0').withMetadata({ orientation: 6 }).withExifMerge(GPS);
  await photo.withIccProfile('p3').jpeg({ quality: 100 }).toFile(inFolder('photo.jpg'));
  const { path } = await receive('photo.jpg', 'image');
  const { width, height, ...told } = await sharp(path).metadata();
  expect([width, height]).toEqual([20, 40]);
  expect(told).not.toHaveProperty('exif');
  // Providers read the colour values without the profile for a wider colour range.
  const [red = 0, green = 0] = await sharp(path, { ignoreIcc: true }).raw().toBuffer();
  // In the P3 profile, the same green is stored with a clear share of red. Red below 9 therefore
  // shows that the values were converted, and not just stripped of their profile.
  expect([red < 9, green > 246]).toEqual([true, true]);
});

test("an iPhone's own format becomes a JPEG of the same colours", async () => {
  const photo = fileURLToPath(new URL('../../../tests/fixtures/photo.heic', import.meta.url));
  const { path, extension } = await makeUsable('image', photo, inFolder('work'));
  const { data, info } = await sharp(path, { ignoreIcc: true })
    .raw()
    .toBuffer({ resolveWithObject: true });
  expect([extension, info.width, info.height]).toEqual(['jpg', 64, 32]);
  // The first two bytes are the red and the green of the first pixel, which is green.
  expect([data[0]! < 15, data[1]! > 240]).toEqual([true, true]);
});

test('what is usable already keeps every byte', async () => {
  const camera = { IFD0: { Make: 'Camera' } };
  await plain().withExif(camera).jpeg().toFile(inFolder('picture'));
  record(...film('red'), ...tone(), '-pix_fmt', 'yuv420p', inFolder('film.mp4'));
  record(...tone(), inFolder('song.mp3'));
  for (const [name, kind] of [
    ['picture', 'image'],
    ['film.mp4', 'video'],
    ['song.mp3', 'audio'],
  ] as const) {
    // Getting the path of the source back means that no new file took its place. The picture names
    // a camera maker, so such a note alone is no reason to rewrite it.
    expect((await receive(name, kind)).path).toBe(inFolder(name));
  }
});

const place = ['-metadata', 'location=+51.5+0.1/'];

// Each row has the name, the FFmpeg options, the wanted kind, and the expected extension and
// codec. A film that is wanted as audio gives only its sound. The AVI has an odd size, 63 × 31,
// which H.264 with the usual halved colour resolution can't hold as it is.
test.each<[string, string[], MediaKind, string, string]>([
  ['sound.aac', tone(), 'audio', 'm4a', 'aac'],
  ['voice.webm', [...tone(), '-c:a', 'libopus'], 'audio', 'ogg', 'opus'],
  ['sound.flac', tone(), 'audio', 'flac', 'flac'],
  ['sound.aiff', tone(), 'audio', 'm4a', 'aac'],
  ['film.mkv', [...film('red'), ...tone(), '-c:a', 'ac3'], 'audio', 'm4a', 'aac'],
  ['film.webm', film('red'), 'video', 'webm', 'vp9'],
  ['film.mkv', [...film('red'), '-c:v', 'libx264'], 'video', 'mp4', 'h264'],
  [
    'film.mov',
    [...film('red'), '-c:v', 'libx265', '-x265-params', 'log-level=0'],
    'video',
    'mp4',
    'h264',
  ],
  ['film.avi', [...film('red'), '-vf', 'scale=63:31'], 'video', 'mp4', 'h264'],
  ['holiday.mp4', [...film('red'), ...place], 'video', 'mp4', 'h264'],
])('%s made by %j is kept as %s in .%s with %s', async (name, options, kind, extension, codec) => {
  record(...options, inFolder(name));
  const usable = await receive(name, kind);
  expect(usable.extension).toBe(extension);
  const recording = await readRecording(usable.path);
  // The cast only satisfies the compiler; at run time `kind` also picks the audio stream.
  expect(recording[kind as 'video']?.codec_name).toBe(codec);
  expect(recording.tags.join()).not.toContain('location');
});

test('a recording that lacks its length gets it, and stays as it is', async () => {
  const recording = fileURLToPath(
    new URL('../../../tests/fixtures/tab-recording.webm', import.meta.url),
  );
  // Makes sure that the sample really lacks its length, since otherwise the checks below would
  // prove nothing.
  expect((await readRecording(recording)).duration).toBe(0);
  const { path, extension } = await makeUsable('video', recording, inFolder('work'));
  const { duration, video } = await readRecording(path);
  expect([extension, video?.codec_name]).toEqual(['webm', 'vp8']);
  expect(duration).toBeGreaterThan(4);
});

test('a film keeps its picture and sound, and no notes of the camera', async () => {
  writeFileSync(inFolder('flight.srt'), '1\n00:00:00,000 --> 00:00:01,000\nGPS(11.5,48.1,18)\n');
  const notes = ['-i', inFolder('flight.srt'), '-c:s', 'mov_text'];
  record(...film('red'), ...notes, inFolder('flight.mp4'));
  const { path } = await receive('flight.mp4', 'video');
  // The raw bytes are searched, so the text must be gone from the file and not merely unlisted as
  // a track.
  expect(readFileSync(path).includes('GPS(')).toBe(false);
});

test.each(['arib-std-b67', 'smpte2084'])(
  'a clip that a phone has filmed in HDR (%s) keeps its colours',
  async (curve) => {
    const colours = `colorprim=bt2020:transfer=${curve}:colormatrix=bt2020nc`;
    // Labels the plain colour as BT.709, turns it into linear light, and encodes that with the
    // wide colour range and the HDR curve in 10 bits. Both conversions use the same `npl`, so that
    // the brightness survives the round trip.
    const toHdr = [
      'format=yuv444p,setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709',
      'zscale=tin=bt709:pin=bt709:min=bt709:rin=tv:t=linear:npl=203,format=gbrpf32le',
      `zscale=p=bt2020:t=${curve}:m=bt2020nc:r=tv:npl=203,format=yuv420p10le`,
    ];
    const codec = ['-c:v', 'libx265', '-x265-params', `log-level=0:${colours}`];
    record(...film('0xC04020'), '-vf', toHdr.join(), ...codec, inFolder('phone.mov'));
    const { path } = await receive('phone.mov', 'video');
    const frame = inFolder('frame.png');
    record('-i', path, '-frames:v', '1', '-vf', 'scale=in_color_matrix=bt709', frame);
    const [red = 0, green = 0, blue = 0] = await sharp(frame).raw().toBuffer();
    // 192, 64, 32, give or take what is lost on the way. Without a conversion, red would be below 160.
    expect([red > 180, green < 80, blue < 50]).toEqual([true, true, true]);
  },
);

test('what can harm or is of no use is refused in plain words', async () => {
  const other = inFolder('other.mp4');
  record(...film('red'), other);
  // The playlist points to a film that can be read. Following it would yield a video, so the
  // refusal shows that other files are not opened through it.
  const list = `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${other}\n#EXT-X-ENDLIST\n`;
  // A tiny file that claims to have 256 megapixels.
  const huge = await plain().png().toBuffer();
  // In a PNG, the width is at byte 16 and the height at byte 20. The checksum at byte 29 covers
  // bytes 12 to 28 and must be renewed, or the file could be refused as damaged instead of too
  // large: 16,000 × 16,000 is 256 million pixels.
  huge.writeUInt32BE(16_000, 16);
  huge.writeUInt32BE(16_000, 20);
  huge.writeUInt32BE(crc32(huge.subarray(12, 29)), 29);
  // Noise compresses badly, so the first 5000 bytes are only a part of the JPEG. A plain red area
  // could fit into them completely.
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  const photo = sharp({
    create: { width: 300, height: 300, channels: 3, background: 'red', noise },
  });
  const half = (await photo.jpeg().toBuffer()).subarray(0, 5000);
  for (const [content, kind, message] of [
    [list, 'video', 'This file holds no video that can be read here.'],
    [readFileSync(other).subarray(0, 900), 'video', 'This file holds no video'],
    [readFileSync(other), 'audio', 'This file holds no sound that can be read here.'],
    [readFileSync(other), 'image', 'This file holds no picture that can be read here.'],
    ['hello', 'image', 'This file holds no picture that can be read here.'],
    [half, 'image', 'The picture is damaged or incomplete.'],
    [huge, 'image', 'The picture is too large'],
  ] as const) {
    // The name stays the same for all contents, so a picture, a list and a text all claim to be
    // MP4.
    writeFileSync(inFolder('x.mp4'), content);
    await expect(receive('x.mp4', kind)).rejects.toThrow(message);
  }
});

test('a drawing brings in no picture that lies beside it', async () => {
  await plain(10, 10, 'blue').png().toFile(inFolder('secret.png'));
  const image = '<image href="secret.png" width="20" height="10"/>';
  writeFileSync(inFolder('x.svg'), DRAWING.replace('/>', `>${image}</svg>`));
  const { path } = await receive('x.svg', 'image');
  const { width, height } = await sharp(path).metadata();
  // The drawing of 20 × 10 is enlarged and keeps its ratio of 2 to 1.
  expect([width, height]).toEqual([2048, 1024]);
  // Channel 3 is the opacity. A maximum of 0 means that not one pixel was painted, so the blue
  // picture was left out.
  expect((await sharp(path).stats()).channels[3]?.max).toBe(0);
});

test('without FFmpeg, what needs no conversion is taken all the same', async () => {
  record(...tone(), inFolder('song.mp3'));
  record(...tone(), inFolder('sound.aac'));
  vi.stubEnv('FFMPEG_PATH', '/no/such/ffmpeg');
  // An MP3 is taken as it is, while raw AAC has to move into an M4A, which needs FFmpeg.
  expect(await receive('song.mp3', 'audio')).toMatchObject({ extension: 'mp3' });
  await expect(receive('sound.aac', 'audio')).rejects.toThrow('FFmpeg is not installed.');
});

test('without FFmpeg, a clip from a phone or a drone loses its place and nothing else', async () => {
  writeFileSync(inFolder('flight.srt'), '1\n00:00:00,000 --> 00:00:01,000\nGPS(51.5,0.1,18)\n');
  // The list ends with an option that lacks its value; each row that uses it adds the value.
  const apple = ['-metadata', 'com.apple.quicktime.location.ISO6709=+51.5+0.1/', '-movflags'];
  // The samples carry the place in different ways: as a common tag, as Apple's own tag, and as a
  // subtitle track. `faststart` puts the index of the film before its picture and sound, so a
  // change in the length of the index would shift the data that it points to.
  const clips: [string, string[]][] = [
    ['phone.mp4', place],
    ['phone.mov', [...apple, 'use_metadata_tags']],
    ['start.mp4', [...apple, 'use_metadata_tags+faststart']],
    ['drone.mp4', ['-i', inFolder('flight.srt'), '-c:s', 'mov_text']],
  ];
  const tellsPlace = async (path: string) => {
    const { tags, hasNotes } = await readRecording(path);
    // All samples contain 51.5 as the latitude, so the search of the raw bytes also finds a place
    // that is no longer listed as a tag or a track.
    return /location/i.test(tags.join()) || hasNotes || readFileSync(path).includes('51.5');
  };
  // Gives a checksum for each decoded frame of picture and sound. The notes track is not mapped,
  // since it is meant to differ.
  const framesOf = (path: string) =>
    execFileSync('ffmpeg', ['-i', path, '-map', 'v', '-map', 'a', '-f', 'framemd5', '-'], {
      encoding: 'utf8',
      stdio: 'pipe',
    });
  for (const [name, options] of clips) {
    record(...film('red'), ...tone(), ...options, '-pix_fmt', 'yuv420p', inFolder(name));
    // Without this check, a sample that never held a place would pass unnoticed.
    expect(await tellsPlace(inFolder(name)), name).toBe(true);
    vi.stubEnv('FFMPEG_PATH', '/no/such/ffmpeg');
    const { path } = await receive(name, 'video');
    // It is read again whenever it is sent to a service.
    expect(await makeUsable('video', path, inFolder('work'))).toMatchObject({ path });
    // FFmpeg is missing only while the clip is taken in; the checks and the next sample need it
    // again.
    vi.unstubAllEnvs();
    expect(await tellsPlace(path), name).toBe(false);
    // Equal checksums show that picture and sound are unchanged, down to the times of the frames.
    expect(framesOf(path)).toBe(framesOf(inFolder(name)));
  }
});
