/*
 * Holds the shipped skill packages against the application they describe: names in backticks
 * against tool schemas and model ids, bold labels against the source of the window, and the index
 * against the skill folders. Those tests read the real folder, so a renamed tool or button makes
 * them fail until the skill text follows. The tests of parsing and of dates instead build small
 * folders with `write` and pass them to the readers, which take the folder as an argument. The
 * last table pins which skill a model id and a display name lead to.
 */
import { execFileSync } from 'node:child_process';
import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { MORLAVEX_PLATFORM_SKILL_ID } from '../../../shared/agent/agent-skill-display-names.ts';
import { ALL_MODEL_IDS } from '../../../shared/providers.ts';
import { APPLICATION_FOLDER } from '../../application-folder.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { jsonSchemaOf } from '../model/tool-json-schema.ts';
import { getNewAgentAISDKTools } from '../tools/tool-contract.ts';
import { resolveModelSkillId } from './model-skills.ts';
import { evaluateSkillSourceFreshness } from './skill-sources.ts';
import {
  loadTrustedSkillById,
  readSkillPackage,
  TRUSTED_SKILL_IDS,
  validateSkills,
} from './skills.ts';

/**
 * The keys are paths relative to a new temporary folder, which is returned so that it can stand in
 * for the real one.
 */
function write(files: Record<string, string>) {
  const folder = temporaryFolder('skills');
  for (const [name, content] of Object.entries(files)) {
    // `recursive` also keeps a second file in the same folder from failing, as with the three
    // files in `film-fog/references`.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  return folder;
}

/** All names in a schema: its fields and their possible values. */
function namesIn(schema: unknown): string[] {
  if (typeof schema !== 'object' || !schema) return [];
  const { properties = {}, enum: choices = [] } = schema as {
    properties?: object;
    enum?: string[];
  };
  // The walk goes through every value, not just `properties`, so names nested in array items or
  // alternatives are found too. It ends at strings, numbers and null, which give an empty list.
  return [...Object.keys(properties), ...choices, ...Object.values(schema).flatMap(namesIn)];
}

const tools = Object.entries(getNewAgentAISDKTools());
const KNOWN_NAMES = new Set([
  ...tools.flatMap(([name, { inputSchema }]) => [name, ...namesIn(jsonSchemaOf(inputSchema))]),
  ...ALL_MODEL_IDS,
  // Names that the assistant reads in descriptions of models and results.
  'inputModes',
  'maxReferenceImages',
  'appliedNodeControls',
]);

test.each(TRUSTED_SKILL_IDS)('%s is short, and speaks only of what there is', (id) => {
  const { description, instructions, references } = loadTrustedSkillById(id);
  // The dot matches no line break, so this also demands that the description is a single line.
  expect(description).toMatch(/^.{40,200}$/);
  const texts = [instructions, ...references.map(({ content }) => content)].join('\n');
  const names = [...texts.matchAll(/`([^`\n]+)`/g)].map(([, name]) => name!);
  // Comparing the unknown names with an empty list, rather than counting them, makes a failure
  // print the names.
  expect(names.filter((name) => !KNOWN_NAMES.has(name))).toEqual([]);
});

test('the way through the window is told in the words that stand there', () => {
  const folder = join(APPLICATION_FOLDER, 'src');
  // Without the exclusion, a label that only a test mentions would count as shown.
  const sources = globSync('**/*.{ts,tsx}', { cwd: folder, exclude: ['**/*.test.ts'] });
  const window = sources.map((name) => readFileSync(join(folder, name), 'utf8')).join('\n');
  const { instructions } = loadTrustedSkillById(MORLAVEX_PLATFORM_SKILL_ID);
  const labels = [...instructions.matchAll(/\*\*(.+?)\*\*/g)].map(([, label]) => label!);
  // The label has to fill a whole string, element or line end: for "Export", both `'Export'` and
  // `>Export<` count, but `>Export all<` doesn't.
  const isShown = (label: string) =>
    new RegExp(`(?:^ *|['">])${label}(?:$|['"<])`, 'm').test(window);
  // Without any bold label the next check would pass with nothing compared.
  expect(labels).not.toEqual([]);
  expect(labels.filter((label) => !isShown(label))).toEqual([]);
});

test('the index of skills names all others but those of the models', () => {
  // The catalogue is appended after the reference files, so taking the first entry works only
  // while the index has no such files of its own.
  const [catalogue] = loadTrustedSkillById('skill-index').references;
  const named = catalogue!.content.split('\n').map((line) => line.split(':')[0]);
  // Both sides keep the sorted order of the ids. A skill that can't be read is left out of the
  // catalogue and so fails here.
  expect(named).toEqual(TRUSTED_SKILL_IDS.filter((id) => !/^(?:model-|skill-index$)/.test(id)));
});

test('every skill that ships can be read, and outside agents get a name for it', () => {
  // Staleness depends on the day of the test run and is ignored, while a note without a date still
  // fails.
  expect(validateSkills().errors.filter((error) => !error.includes('stale'))).toEqual([]);
  for (const id of TRUSTED_SKILL_IDS) {
    const card = readFileSync(
      join(APPLICATION_FOLDER, 'src/agent-skills', id, 'agents/openai.yaml'),
      'utf8',
    );
    expect(card).toMatch(
      /^interface:\n {2}display_name: ".+"\n {2}short_description: ".+"\n {2}default_prompt: ".+"\n$/,
    );
  }
  // The id is compared with the known ones before a path is made of it, so `..` never reaches the
  // disk.
  expect(() => loadTrustedSkillById('../skill-index')).toThrow(
    'Unknown trusted skill: ../skill-index',
  );
});

test('skills are found from any working folder', () => {
  // As a JSON string the path can be put into the program as a literal, even with backslashes or
  // quotes in it.
  const module = JSON.stringify(join(import.meta.dirname, 'skills.ts'));
  const program = `import { TRUSTED_SKILL_IDS } from ${module}; console.log(TRUSTED_SKILL_IDS.join());`;
  const options = { cwd: temporaryFolder('elsewhere'), encoding: 'utf8' } as const;
  const found = execFileSync(process.execPath, ['--input-type=module', '--eval', program], options);
  expect(found.trim()).toBe(TRUSTED_SKILL_IDS.join());
});

test('a skill says when to use it, which tools it speaks of and what else there is to read', () => {
  const folder = write({
    'film-fog/SKILL.md':
      '---\r\nname: film-fog\r\ndescription: "Fog: \\"thick\\" or thin"\r\n---\r\n\r\nCall queueNodes, then read_image.\r\n',
    'film-fog/references/b.md': ' second ',
    'film-fog/references/a.md': 'first',
    'film-fog/references/notes.txt': 'none',
  });
  // The tools come in the order of the list in `skills.ts`, not in that of the text, which names
  // queueNodes first. The references are sorted by name, and `notes.txt` is passed over.
  expect(readSkillPackage(folder, 'film-fog')).toMatchObject({
    category: 'filmmaking',
    description: 'Fog: "thick" or thin',
    trigger_terms: ['film', 'fog'],
    tools_allowed: ['read_image', 'queueNodes'],
    instructions: 'Call queueNodes, then read_image.',
    references: [
      { name: 'a.md', content: 'first' },
      { name: 'b.md', content: 'second' },
    ],
  });
});

test.each([
  ['name: fog', 'Skill package is missing YAML frontmatter.'],
  ['---\nname: mist\ndescription: Mist\n---\n', 'Skill folder/name mismatch: fog != mist'],
])('a broken package is refused: %j', (text, reason) => {
  expect(() => readSkillPackage(write({ 'fog/SKILL.md': text }), 'fog')).toThrow(reason);
});

test('old, undated and missing sources are named, and nothing is thrown', () => {
  const [model, services] = evaluateSkillSourceFreshness().checked.map(({ path }) => path);
  // Only the first note is written, so the second stands for a file that can't be read.
  const folder = write({ [model!]: '# Model\n\nRetrieved: 2026-05-01\n' });
  // Noon shows that days are rounded down: from midnight on May 1 to noon on May 31 are 30.5 days,
  // which count as 30 and are still allowed. A day later it is 31, and the note is stale.
  const check = (day: string) => evaluateSkillSourceFreshness(new Date(`${day}T12:00:00Z`), folder);
  const missing = `${services} is missing Retrieved: YYYY-MM-DD`;
  expect(check('2026-05-31')).toMatchObject({
    ok: false,
    errors: [missing],
    maxAgeDays: 30,
    checked: [{ path: model, retrievedDate: '2026-05-01', ageDays: 30 }, { path: services }],
  });
  expect(check('2026-06-01').errors).toEqual([`${model} is stale: retrieved 2026-05-01`, missing]);
});

// Where the id says nothing, the name decides, and "Nano Banana 2 Lite" must not end at the skill
// of the shorter "Nano Banana 2".
test.each([
  ['veo-3.1-fast', 'Veo 3.1 Fast', 'model-veo-3-1-fast'],
  ['veo-3.1', '', 'model-veo-3-1'],
  ['kie-veo3', '', 'model-veo-3-1'],
  ['seedance-2.0-mini', '', 'model-seedance-2-0-mini'],
  ['any', 'Nano Banana 2 Lite', 'model-gemini-3-1-flash-lite-image'],
  ['any', 'Nano Banana 2', 'model-gemini-3-1-flash-image'],
  ['kie-happyhorse-text-to-video', '', 'model-happyhorse-1-1'],
  ['fal-muse-image', 'Muse Image', undefined],
])('%s "%s" has the skill of its own tier', (id, name, skillId) => {
  expect(resolveModelSkillId(id, name)).toBe(skillId);
});
