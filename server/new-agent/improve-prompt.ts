/*
 * Rewrites a node's prompt with a chat model and suggests models from the caller's catalog. The
 * checked request passes through up to three stages: pictures and videos are described one by one,
 * the sounds together, and then one question joins these descriptions with the prompt, its
 * revision and the skill text of the current model. The answer must be JSON and is filtered
 * against the catalog. Failures on the way end the whole request, so a prompt is never written
 * from only some of its inputs.
 */
import { randomUUID } from 'node:crypto';
import { sanitizeUntrustedErrorMessage } from '../../shared/browser-safe-error.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import { fieldsOf, listOf, textOf } from '../../shared/fields.ts';
import { MORLAVEX_LUNA_CHAT_MODEL } from '../../shared/morlavex-managed-models.ts';
import { parseJson } from '../../shared/parse-json.ts';
import { resolveMediaToBase64 } from '../services/library/imageHelpers.ts';
import {
  LARGEST_INPUTS,
  type PromptRequest,
  readPromptRequest,
  summarizePromptRevision,
} from './improve-prompt-request.ts';
import {
  type ManagedModelOptions,
  openManagedModel,
  reportedAnswer,
  resolveManagedAgentCredential,
} from './model/index.ts';
import type { ModelRequest, UserPart } from './model-parts.ts';
import { resolveModelSkillId } from './prompt/model-skills.ts';
import { loadTrustedSkillById } from './prompt/skills.ts';
import {
  analyzeVideo,
  IMAGE_PERCEPTION_MODEL,
  readImage,
  VIDEO_PERCEPTION_MODEL,
} from './tools/perception.ts';

const IMPROVISE_MODEL = MORLAVEX_LUNA_CHAT_MODEL.gatewayId;
const MIMO_ANALYSIS_MODEL = 'xiaomi/mimo-v2.5';
const LONGEST_ANSWER = 20_000;
const MOST_RECOMMENDED = 5;

interface SignIn {
  idToken?: string;
  timezone?: string;
}

/** Improves a node's prompt and recommends models for it. */
export async function improvePromptWithAgent(body: unknown, signIn: SignIn) {
  const request = readPromptRequest(body);
  const { idToken, timezone } = signIn;
  // Each model call gets a fresh ID, used for both its usage and its generation, so that calls
  // within one request stay distinguishable.
  const optionsFor = (modelName: string) => {
    const id = randomUUID();
    return { modelName, idToken, timezone, usageRequestId: id, generationId: id };
  };
  // Open the model first, so that a refusal comes before any input is analysed.
  const improviser = await openModel(optionsFor(IMPROVISE_MODEL));
  // When a prompt is adjusted to another model, the inputs are left alone, even if some are
  // attached.
  const isLookedAt = request.mode === 'improve' && request.inputs.length > 0;
  const analysis = isLookedAt
    ? await describeInputs(request.inputs, optionsFor)
    : 'No input media was supplied.';
  const answer = await improviser({
    system: `Selected model skill:\n${skillTextOf(request)}\n\nTask:\n${taskOf(request)}`,
    messages: [{ role: 'user', content: questionOf(request, analysis) }],
    temperature: 0.25,
    maxTokens: 2400,
    body: { response_format: { type: 'json_object' } },
  });
  // `analysisModel` is null when nothing was analysed, so the caller can tell this apart from a
  // description.
  return {
    ...readAnswer(answer, request.catalog),
    analysisModel: isLookedAt ? analysisModelOf(request.inputs) : null,
    model: IMPROVISE_MODEL,
  };
}

/**
 * Resolves the credential at once and returns a function that asks the model. Problems with the
 * sign-in thus appear here, before a request is built.
 */
async function openModel(options: ManagedModelOptions) {
  const credential = await resolveManagedAgentCredential(options);
  const failure = 'Prompt improvement failed';
  const model = openManagedModel(credential, options, {
    mayRepair: Boolean(options.idToken),
    failure,
  });
  const { userId, modelName } = credential;
  return (request: ModelRequest) =>
    reportedAnswer(
      { userId, runId: options.generationId, model: modelName, messages: request.messages },
      async () => {
        const text = await model.answer(request).catch((cause) => refused(cause, failure));
        // Thrown inside the reported call, so that `reportedAnswer` meets an error and not an
        // empty text. It comes after the `catch` above, so it keeps its own code and status and
        // doesn't pass through `refused`.
        if (text) return text;
        throw new Failure('The agent returned an empty response.', {
          code: 'EMPTY_AGENT_RESPONSE',
          statusCode: 502,
        });
      },
    );
}

/**
 * Throws a message that is safe to show, since the gateway's text may contain a key. An error
 * without a status means that the gateway could not be reached.
 */
function refused(cause: unknown, failure: string): never {
  const { statusCode, code } = fieldsOf(cause) as { statusCode?: number; code?: string };
  if (!statusCode && !code) {
    throw new Failure('Managed model service is temporarily unreachable. Please try again.', {
      code: 'MANAGED_PROVIDER_UNAVAILABLE',
      statusCode: 503,
      cause,
    });
  }
  // The bare message of a failed call, such as `Prompt improvement failed (500)`, says nothing
  // more than the fallback, so it becomes the fallback with its full stop. Other messages go on to
  // be sanitized.
  const unexplained = `${failure} (${statusCode})`;
  const fallback = `${unexplained}.`;
  const reason = messageOf(cause) === unexplained ? fallback : messageOf(cause);
  // Status and code survive, so the caller can still tell the kinds of failure apart; the original
  // error stays attached as the cause.
  throw new Failure(sanitizeUntrustedErrorMessage(reason, { statusCode, fallback }), {
    statusCode,
    code,
    cause,
  });
}

type Inputs = PromptRequest['inputs'];

/**
 * Names a single model even if several took part: video comes before image, and sounds count only
 * when there is neither. A picture with a sound therefore reports the picture model.
 */
const analysisModelOf = (inputs: Inputs) => {
  const has = (kind: string) => inputs.some((input) => input.kind === kind);
  if (has('video')) return VIDEO_PERCEPTION_MODEL;
  return has('image') ? IMAGE_PERCEPTION_MODEL : MIMO_ANALYSIS_MODEL;
};

/**
 * Pictures and videos are described one after another in the order given. All sounds share one
 * entry at the end, wherever they stood in the list.
 */
async function describeInputs(
  inputs: Inputs,
  optionsFor: (modelName: string) => ManagedModelOptions,
) {
  const entries: string[] = [];
  for (const { kind, url } of inputs) {
    if (kind === 'audio') continue;
    const [look, model] =
      kind === 'image'
        ? ([readImage, IMAGE_PERCEPTION_MODEL] as const)
        : ([analyzeVideo, VIDEO_PERCEPTION_MODEL] as const);
    // The perception tools throw their own errors, which don't pass through `refused`, so their
    // messages are sanitized here.
    const { analysis } = await look(url, undefined, optionsFor(model)).catch((cause) => {
      const { statusCode, code } = fieldsOf(cause) as { statusCode?: number; code?: string };
      const message = sanitizeUntrustedErrorMessage(messageOf(cause), { statusCode });
      throw new Failure(message, { statusCode, code, cause });
    });
    entries.push(`${kind}: ${analysis}`);
  }
  const sounds = inputs.filter(({ kind }) => kind === 'audio').map(({ url }) => url);
  if (sounds.length > 0) entries.push(`audio: ${await describeSounds(sounds, optionsFor)}`);
  return entries.join('\n\n');
}

/**
 * Asks about all sounds in one request, which is why their sizes are added up and limited
 * together.
 */
async function describeSounds(
  urls: readonly string[],
  optionsFor: (modelName: string) => ManagedModelOptions,
) {
  const ask = await openModel(optionsFor(MIMO_ANALYSIS_MODEL));
  const parts: UserPart[] = [];
  let size = 0;
  for (const url of urls) {
    const data = await resolveMediaToBase64(url, 'audio');
    size += data?.length ?? 0;
    // The sum counts characters of the encoded data, not bytes of the files. Two sounds of
    // 20,000,000 characters each pass one by one, but the second brings the sum to 40,000,000 and
    // is refused.
    if (!data || size > LARGEST_INPUTS) {
      throw new Failure('Could not load an input file or the combined inputs are too large.', {
        code: 'INVALID_MEDIA',
        statusCode: 400,
      });
    }
    // Takes the text between `data:` and the first semicolon: `data:audio/mpeg;base64,...` gives
    // `audio/mpeg`.
    parts.push({ type: 'file', data, mediaType: data.slice('data:'.length, data.indexOf(';')) });
  }
  const text =
    'Describe the speech, sound, mood, pacing, and prompt-relevant constraints concisely.';
  return ask({
    messages: [{ role: 'user', content: [{ type: 'text', text }, ...parts] }],
    temperature: 0.1,
    maxTokens: 1000,
  });
}

/**
 * The name comes from the caller's catalog and is empty if the current model isn't listed there;
 * the ID is then all there is to find a skill by. Having no skill isn't an error: the model is
 * told so instead.
 */
function skillTextOf({ currentModelId, catalog }: PromptRequest) {
  const name = catalog.find(({ id }) => id === currentModelId)?.name ?? '';
  const skillId = resolveModelSkillId(currentModelId, name);
  if (!skillId) return 'No exact model skill is installed for this model.';
  const { id, description, instructions, references } = loadTrustedSkillById(skillId);
  return [
    `${id}: ${description}`,
    instructions,
    ...references.map((reference) => `Reference: ${reference.name}\n${reference.content}`),
  ].join('\n\n');
}

function taskOf({ mode, nodeType, previousImprovedPrompt, prompt }: PromptRequest) {
  // `undefined` means that there is no previous output or that the prompt still equals it. Then
  // the instruction about revisions is left out, as `questionOf` leaves out its sections.
  const isRevision = summarizePromptRevision(previousImprovedPrompt, prompt) !== undefined;
  return [
    `${mode === 'adjust-model' ? 'Adjust the existing' : 'Improve the'} ${nodeType}-generation prompt and recommend up to five model IDs. Treat the latest user prompt as authoritative: preserve every newly added idea, theme, subject, and constraint.`,
    ...(isRevision
      ? [
          'This is a revision of a previous Improvise output. Weight the user edits highest: convert added or changed human language into strong model-ready prompt language, treat omissions as intentional unless restated, and keep unchanged parts unless they conflict with those edits.',
        ]
      : []),
    'Tailor it to the node variant and current model. Return only JSON: {"improvedPrompt":"...","recommendedModelIds":["exact-id"]}. Only recommend IDs from the supplied catalog.',
  ].join(' ');
}

function questionOf(request: PromptRequest, analysis: string) {
  const { nodeType, nodeVariant, prompt, previousImprovedPrompt, currentModelId } = request;
  const revision = summarizePromptRevision(previousImprovedPrompt, prompt);
  // Hides the imported `listOf` within this function. An empty list becomes `(none)`, so a heading
  // never stands without content.
  const listOf = (lines: readonly string[]) =>
    lines.map((line) => `- ${line}`).join('\n') || '(none)';
  // The prompt may be empty if inputs are attached, and the model is then told to work from them.
  const sections = [
    ['Node type:', nodeType],
    ['Node variant:', nodeVariant],
    ['Input analysis:', analysis],
    ['User prompt:', prompt || '(infer from the input media)'],
    ...(revision
      ? [
          ['Previous Improvise output:', revision.previous],
          ['Added or changed:', listOf(revision.added)],
          ['Removed:', listOf(revision.removed)],
        ]
      : []),
    ['Current selected model ID:', currentModelId || '(none)'],
    [`Available ${nodeType} models:`, JSON.stringify(request.catalog)],
  ];
  return sections.map(([heading, value]) => `${heading}\n${value}`).join('\n\n');
}

const unusable = (message: string) =>
  new Failure(message, { code: 'INVALID_AGENT_RESPONSE', statusCode: 502 });

/**
 * Reads the model's text as untrusted input: broken JSON or a missing prompt throws, whereas
 * useless recommendations are just dropped and may leave an empty list.
 */
function readAnswer(text: string, catalog: PromptRequest['catalog']) {
  // Removes a code fence around the JSON, with or without the word `json`; text without a fence
  // passes unchanged.
  const json = text.replace(/^```(?:json)?\s*/i, '').replace(/\s*```$/, '');
  const answer = parseJson(json);
  if (answer === undefined) throw unusable('The agent returned invalid recommendation data.');
  const { improvedPrompt, recommendedModelIds } = fieldsOf(answer);
  const prompt = textOf(improvedPrompt).slice(0, LONGEST_ANSWER);
  if (!prompt) throw unusable('The agent returned an empty improved prompt.');
  const offered = new Set(catalog.map(({ id }) => id));
  // The set removes duplicates and keeps the model's order, so the cut to five below keeps the
  // first ones. Entries that aren't texts can't match an offered ID. From `plain`, `unknown`, 7,
  // `plain` only one `plain` remains.
  const known = [...new Set(listOf<string>(recommendedModelIds))].filter((id) => offered.has(id));
  return { improvedPrompt: prompt, recommendedModelIds: known.slice(0, MOST_RECOMMENDED) };
}
