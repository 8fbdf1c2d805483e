/*
 * Pins down, in two tables, which field of an attachment decides when several are given or
 * disagree.
 */
import { expect, test } from 'vitest';
import { type AttachmentData, getAttachmentKind, previewsOf } from './attachment.ts';

const file = { id: 'a', name: 'A file' };

// The media type comes first: a PNG with an `audioUrl` stays an image, and a PDF with an image
// preview stays a document.
test.each<[Partial<AttachmentData>, string]>([
  [{ mediaType: 'image/png', audioUrl: 'a.mp3' }, 'image'],
  [{ mediaType: 'Video' }, 'video'],
  [{ mediaType: 'audio/mpeg' }, 'audio'],
  [{ mediaType: 'application/ogg', previewKind: 'audio' }, 'audio'],
  [{ audioUrl: 'a.mp3' }, 'audio'],
  [{ mediaType: 'application/pdf', previewKind: 'image' }, 'document'],
])('%o is of kind %s', (data, kind) => {
  expect(getAttachmentKind({ ...file, ...data })).toBe(kind);
});

// An empty list gives way to `previewUrl`. Five listed addresses are cut to four, and "f" isn't
// added to them.
test.each<[Partial<AttachmentData>, ReturnType<typeof previewsOf>]>([
  [{ mediaType: 'Video' }, { urls: [], isVideo: true }],
  [
    { mediaType: 'Video', previewUrls: [], previewUrl: 'a' },
    { urls: ['a'], isVideo: true },
  ],
  [
    { mediaType: 'Video', previewKind: 'image', previewUrl: 'a' },
    { urls: ['a'], isVideo: false },
  ],
  [
    { mediaType: 'Image', previewUrls: [...'abcde'], previewUrl: 'f' },
    { urls: [...'abcd'], isVideo: false },
  ],
])('%o is previewed as %o', (data, previews) => {
  expect(previewsOf({ ...file, ...data })).toEqual(previews);
});
