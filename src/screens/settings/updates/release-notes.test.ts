/*
 * Checks the changelog parser on a small sample with Windows line ends, and that the bundled notes
 * begin with the version in package.json. Raising that version without a matching entry at the top
 * of the changelog makes the second test fail.
 */
import { expect, test } from 'vitest';
import application from '../../../../package.json' with { type: 'json' };
import { formatReleaseDate, parseReleaseNotes, RELEASE_NOTES } from './release-notes.ts';

test('versions, groups and long items are read as they are written', () => {
  const lines = [
    '# Changelog',
    '## [Unreleased] - 2026-10-01',
    '- Not yet',
    '## [1.12.0] - 2026-09-07',
    '  - First',
    'of all',
    '',
    'things',
    '### Fixed',
    'lost',
    '- Second',
    '## [1.11.0] - soon',
  ];
  // The unreleased section is gone, and "lost" belongs to no item because it directly follows a
  // heading.
  expect(parseReleaseNotes(lines.join('\r\n'))).toEqual([
    {
      version: '1.12.0',
      date: '2026-09-07',
      groups: [
        { heading: null, items: ['First of all things'] },
        { heading: 'Fixed', items: ['Second'] },
      ],
    },
    { version: '1.11.0', date: 'soon', groups: [] },
  ]);
  expect(formatReleaseDate('soon')).toBe('soon');
  const day = new Date(2026, 8, 7).toLocaleDateString([], { day: 'numeric' });
  expect(formatReleaseDate('2026-09-07')).toContain(day);
});

test('the newest notes are those of this version', () => {
  expect(RELEASE_NOTES[0]?.version).toBe(application.version);
});
