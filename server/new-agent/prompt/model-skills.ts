/**
 * The skill for each model. The first pattern that matches counts, so variants come before their
 * family.
 */
const MODEL_SKILLS: readonly (readonly [skillId: string, pattern: RegExp])[] = [
  ['model-gemini-omni-flash', /gemini[^\n]*omni|omni[^\n]*gemini/],
  ['model-wan-3-0', /wan[- .@/]*3(?:[- .]?0)?/],
  ['model-seedance-2-5', /seedance[- .@/]*2[- .]?5/],
  ['model-seedance-2-0-mini', /seedance[- .@/]*2(?:[- .]?0)?[- .]?mini/],
  ['model-seedance-2-0-fast', /seedance[- .@/]*2(?:[- .]?0)?[- .]?fast/],
  ['model-seedance-2-0', /seedance[- .@/]*2(?:[- .]?0)?/],
  ['model-flux-3-draft', /flux[- .@/]*3[^\n]*draft/],
  ['model-flux-3-video', /flux[- .@/]*3[^\n]*video/],
  ['model-minimax-h3', /minimax[- .@/]*h3|hailuo[- .@/]*(?:0?3|3)/],
  ['model-grok-imagine-video-1-5-fast', /grok[^\n]*video[- .@/]*1[- .]?5[^\n]*fast/],
  ['model-grok-imagine-video-1-5', /grok[^\n]*video[- .@/]*1[- .]?5/],
  ['model-happyhorse-1-0', /happyhorse[- .@/]*1[- .]?0/],
  ['model-happyhorse-1-1', /happyhorse(?:[- .@/]*1[- .]?1|[- .@/]*(?:text|image|reference))/],
  ['model-veo-3-1-lite', /veo[- .@/]*3[- .]?1[^\n]*lite|kie[- .@/]*veo3[- .@/]*lite/],
  ['model-veo-3-1-fast', /veo[- .@/]*3[- .]?1[^\n]*fast|kie[- .@/]*veo3[- .@/]*fast/],
  ['model-veo-3-1', /veo[- .@/]*3[- .]?1|kie[- .@/]*veo3(?![- .@/]*(?:fast|lite))/],
  ['model-kling-3-0-motion-control', /kling[- .@/]*3(?:[- .]?0)?[^\n]*motion/],
  ['model-kling-3-0-omni', /kling[- .@/]*3(?:[- .]?0)?[^\n]*omni/],
  ['model-kling-3-0-turbo', /kling[- .@/]*3(?:[- .]?0)?[^\n]*turbo/],
  ['model-kling-3-0', /kling[- .@/]*3(?:[- .]?0)?(?:[^\n]*(?:standard|std))?/],
  ['model-gpt-image-2', /gpt[- .@/]*image[- .@/]*2/],
  ['model-reve-2-1', /reve[- .@/]*2[- .]?1/],
  ['model-reve-2-0', /reve[- .@/]*2[- .]?0/],
  [
    'model-gemini-3-1-flash-lite-image',
    /nano[- .@/]*banana[- .@/]*2[- .@/]*lite|gemini[^\n]*flash[^\n]*lite/,
  ],
  [
    'model-gemini-3-pro-image',
    /nano[- .@/]*banana[- .@/]*pro|gemini[- .@/]*(?:3[- .@/]*)?pro(?:[^\n]*image)?/,
  ],
  [
    'model-gemini-3-1-flash-image',
    /nano[- .@/]*banana[- .@/]*2|gemini[^\n]*flash[^\n]*image|(?:^|[- .@/])gemini[- .@/]*flash(?:$|[- .@/])/,
  ],
  ['model-grok-imagine-image-2-0', /grok[^\n]*imagine[^\n]*image[- .@/]*2(?:[- .]?0)?/],
  ['model-seedream-5-0-lite', /seedream[- .@/]*5(?:[- .]?0)?[^\n]*lite/],
  ['model-seedream-5-0-pro', /seedream[- .@/]*5(?:[- .]?0)?[^\n]*pro/],
  ['model-ideogram-4-0-turbo', /ideogram[- .@/]*4(?:[- .]?0)?[^\n]*turbo/],
  ['model-ideogram-4-0-quality', /ideogram[- .@/]*4(?:[- .]?0)?[^\n]*quality/],
  ['model-ideogram-4-0-default', /ideogram[- .@/]*4(?:[- .]?0)?[^\n]*default/],
];

/**
 * Returns undefined when no pattern matches, and callers have to expect that for models without a
 * skill. Since the search stops at the first match, a new variant belongs above its family:
 * `seedance-2-0-fast` also matches the pattern of `model-seedance-2-0`, and gets its own skill
 * only because that entry is reached earlier.
 */
export function resolveModelSkillId(modelId: string, modelName = '') {
  // The patterns are written in lower case, so the text must be too. Id and name are searched as
  // one line, because either may hold the decisive word: id `kling-3` with the name `Kling 3
  // Turbo` finds the turbo skill, although the id alone would give `model-kling-3-0`. The space
  // between them is one of the separators that the patterns allow.
  const names = `${modelId} ${modelName}`.toLowerCase();
  // The patterns have no `g` flag, so `test` keeps no position between calls. With one, the same
  // model could get different answers.
  return MODEL_SKILLS.find(([, pattern]) => pattern.test(names))?.[0];
}
