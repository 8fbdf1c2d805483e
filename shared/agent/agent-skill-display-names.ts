import { lookUp, textOf } from '../fields.ts';

export const SKILL_INDEX_ID = 'skill-index';
export const MORLAVEX_PLATFORM_SKILL_ID = 'morlavex-platform';

/** The display names that can't be derived from the skill's id. */
const SKILL_DISPLAY_NAMES: Readonly<Record<string, string>> = {
  'film-blocking-choreography': 'Blocking Choreography',
  'film-camera-movement': 'Camera Movement',
  'film-continuity-coverage': 'Continuity Coverage',
  'film-directing-treatment': 'Directing Treatment',
  'film-editing-rhythm': 'Editing Rhythm',
  'film-framing-composition': 'Framing Composition',
  'film-lens-depth': 'Lens Depth',
  'film-lighting-color': 'Lighting Color',
  'film-production-orchestration': 'Production Orchestration',
  'film-reference-matching': 'Reference Matching',
  'film-scene-beats': 'Scene Beats',
  'film-screenwriting': 'Screenwriting',
  'film-sound-dialogue': 'Sound Dialogue',
  'film-storyboard-previs': 'Storyboard Previs',
  'model-flux-3-draft': 'FLUX 3 Draft',
  'model-flux-3-video': 'FLUX 3 Video',
  'model-gemini-3-1-flash-image': 'Nano Banana 2',
  'model-gemini-3-1-flash-lite-image': 'Nano Banana 2 Lite',
  'model-gemini-3-pro-image': 'Nano Banana Pro',
  'model-gemini-omni-flash': 'Gemini Omni 1.1',
  'model-happyhorse-1-0': 'HappyHorse 1.0',
  'model-happyhorse-1-1': 'HappyHorse 1.1',
  'model-ideogram-4-0-default': 'Ideogram 4 Default',
  'model-ideogram-4-0-quality': 'Ideogram 4 Quality',
  'model-ideogram-4-0-turbo': 'Ideogram 4 Turbo',
  'model-minimax-h3': 'MiniMax H3',
  'model-seedream-5-0-lite': 'Seedream 5 Lite',
  'model-seedream-5-0-pro': 'Seedream 5 Pro',
  'model-wan-3-0': 'WAN 3.0',
};

const ACRONYMS = ['ui', 'ugc', 'qc', 'gpt'];

export function getAgentSkillDisplayName(skillId: unknown) {
  const id = textOf(skillId);
  if (!id) return 'Skill';
  const listed = lookUp(SKILL_DISPLAY_NAMES, id);
  if (listed) return listed;
  const words = id
    .replace(/^model-/, '')
    .split('-')
    .map((word) =>
      ACRONYMS.includes(word) ? word.toUpperCase() : word.charAt(0).toUpperCase() + word.slice(1),
    );
  return words.join(' ').replace(/(\d) (\d)/g, '$1.$2');
}

/**
 * Whether the skill only guides the assistant to other skills. Such skills are not shown to people.
 */
export const isHiddenAgentSkillId = (skillId: unknown) =>
  [SKILL_INDEX_ID, MORLAVEX_PLATFORM_SKILL_ID].includes(textOf(skillId));
