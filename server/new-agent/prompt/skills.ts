/*
 * Reads skill packages from disk: a SKILL.md with front matter and a body, plus optional Markdown
 * references. Only the list of ids is kept from the start; the texts are read again at each load.
 * Loading the index adds a catalogue made from the descriptions of the other skills, so the index
 * needs no list kept by hand. Reading throws on a broken package, while the catalogue skips it and
 * `validateSkills` collects the message.
 */
import { globSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { SKILL_INDEX_ID } from '../../../shared/agent/agent-skill-display-names.ts';
import { messageOf } from '../../../shared/failure.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { APPLICATION_FOLDER } from '../../application-folder.ts';
import { unlessMissing } from '../../utils/files.ts';
import { evaluateSkillSourceFreshness } from './skill-sources.ts';

const VERSION = '2026-08-14';
const SKILLS_FOLDER = join(APPLICATION_FOLDER, 'src/agent-skills');

/** The skills that are part of the application. The folder is read once, at the start. */
export const TRUSTED_SKILL_IDS: readonly string[] = globSync('*/SKILL.md', { cwd: SKILLS_FOLDER })
  .map(dirname)
  .sort();

export type TrustedSkill = ReturnType<typeof readSkillPackage>;

export function loadTrustedSkillById(skillId: string): TrustedSkill {
  // This has to come before the read, because the id becomes part of a path.
  if (!TRUSTED_SKILL_IDS.includes(skillId)) throw new Error(`Unknown trusted skill: ${skillId}`);
  const skill = readSkillPackage(SKILLS_FOLDER, skillId);
  if (skillId === SKILL_INDEX_ID) {
    // Each load builds a new `references` array, so the catalogue doesn't pile up over several
    // calls.
    skill.references.push({ name: 'catalogue', content: craftCatalogue().join('\n') });
  }
  return skill;
}

/** The skills that are not about a model. Those are found by the model's name. */
const craftCatalogue = () =>
  getSkillCatalogSummary().filter((line) => !/^(?:model-|skill-index:)/.test(line));

/** One line for each skill. A skill that can't be read is left out. */
export const getSkillCatalogSummary = () =>
  TRUSTED_SKILL_IDS.flatMap((id) => {
    try {
      return `${id}: ${readSkillText(SKILLS_FOLDER, id).description}`;
    } catch {
      return [];
    }
  });

/**
 * The order here is the order of `tools_allowed`, and a tool missing here isn't reported for any
 * skill.
 */
const TOOLS_IN_SKILLS = [
  'loadSkill',
  'createNodes',
  'updateNodes',
  'connectNodes',
  'disconnectNodes',
  'read_image',
  'readImageNodes',
  'analyze_video',
  'updateVideoProjectState',
  'reviewGeneratedTake',
  'queueNodes',
  'deleteNodes',
];

/**
 * Tools are looked for in the body of SKILL.md only; a tool named just in a reference isn't
 * listed.
 */
export function readSkillPackage(folder: string, id: string) {
  const text = readSkillText(folder, id);
  return {
    id,
    category: categoryOf(id),
    version: VERSION,
    model_ids: [] as string[],
    trigger_terms: id.split('-'),
    source_docs: [] as string[],
    when_to_use: text.description,
    tools_allowed: TOOLS_IN_SKILLS.filter((tool) => text.instructions.includes(tool)),
    ...text,
    references: readReferences(join(folder, id, 'references')),
  };
}

function readSkillText(folder: string, id: string) {
  const text = readFileSync(join(folder, id, 'SKILL.md'), 'utf8');
  // The front matter ends at the first line that starts with `---` and has only blanks after it,
  // so later rulers stay in the body. Windows line ends are accepted, and the body may be missing.
  const [, frontMatter, body = ''] = /^---\r?\n(.*?)\r?\n---[^\S\n]*(?:\n(.*))?$/s.exec(text) ?? [];
  if (frontMatter === undefined) throw new Error('Skill package is missing YAML frontmatter.');
  const name = readValue(frontMatter, 'name');
  // A missing name is read as an empty text and is refused here too.
  if (name !== id) throw new Error(`Skill folder/name mismatch: ${id} != ${name}`);
  return { name, description: readValue(frontMatter, 'description'), instructions: body.trim() };
}

function readValue(frontMatter: string, key: string) {
  const value = new RegExp(`^${key}:(.*)$`, 'm').exec(frontMatter)?.[1]?.trim() ?? '';
  // A quoted value is read as JSON, so `"Fog: \"thick\""` becomes `Fog: "thick"`. If that gives
  // nothing, just the outer quotes are cut off.
  return /^".*"$/.test(value) ? String(parseJson(value) ?? value.slice(1, -1)) : value;
}

function categoryOf(id: string) {
  if (id.startsWith('model-')) return 'model';
  return id.startsWith('film') ? 'filmmaking' : 'auxiliary';
}

const readReferences = (folder: string) =>
  (unlessMissing(() => readdirSync(folder)) ?? [])
    .filter((name) => name.endsWith('.md'))
    .sort()
    .map((name) => ({ name, content: readFileSync(join(folder, name), 'utf8').trim() }));

/**
 * One broken skill doesn't hide the errors of the next. Stale or undated notes also make `ok`
 * false.
 */
export function validateSkills(now = new Date()) {
  const errors = TRUSTED_SKILL_IDS.length ? [] : ['No skills are installed.'];
  for (const id of TRUSTED_SKILL_IDS) {
    try {
      loadTrustedSkillById(id);
    } catch (error) {
      errors.push(messageOf(error));
    }
  }
  const sourceFreshness = evaluateSkillSourceFreshness(now);
  errors.push(...sourceFreshness.errors);
  return { ok: errors.length === 0, errors, sourceFreshness };
}
