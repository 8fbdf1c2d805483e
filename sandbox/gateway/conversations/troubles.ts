import type { Conversation, Reply, Trouble } from './script.ts';

const WORDS = 'The boat turns once around itself and sails on into the rain.';
const recovered: Reply = { text: 'All is well again.' };
/** The reply when the assistant asks whether the new node should also be generated. */
const leaveIt: Reply = { text: 'Nothing has to be generated.' };

const node = '"clientRef":"boat","type":"Image","position":{"x":0,"y":0}';
const createNodes = (nodes: string, id?: string) => ({
  id,
  name: 'createNodes',
  input: `{"nodes":[${nodes}]}`,
});

const breaksOff = (trouble: Trouble): Conversation => ({
  steps: [{ reasoning: 'Where does it sail?', text: WORDS, trouble }],
});

const turnedAway = (status: number, message: string, type?: string) => ({
  trouble: { status, message, type },
});

/** Conversations with a fault, which a run must survive or end with a clear message. */
export const troubles: Record<string, Conversation> = {
  silence: breaksOff('silence'),
  stall: breaksOff('stall'),
  cut: breaksOff('cut'),
  'cut-call': {
    steps: [{ toolCalls: [createNodes(`{${node}}`), createNodes(`{${node}}`)], trouble: 'cut' }],
  },

  /** The first key is refused; the next request succeeds. */
  'refused-key': {
    steps: [turnedAway(401, 'Authentication Error, Invalid proxy server token passed'), recovered],
  },
  'refused-model': {
    steps: [
      turnedAway(403, 'key not allowed to access model', 'key_model_access_denied'),
      recovered,
    ],
  },
  blocked: { steps: [turnedAway(403, 'Your country is not supported')] },
  busy: { steps: [{ trouble: { status: 429, message: 'Rate limit reached', retryAfter: 20 } }] },
  'allowance-used': {
    steps: [turnedAway(400, 'Budget has been exceeded! Max budget: 5', 'budget_exceeded')],
  },
  'out-of-order': { steps: [turnedAway(500, 'litellm.APIConnectionError: upstream went away')] },

  /** A call whose arguments break off in the middle, and then the complete call. */
  'garbled-call': {
    steps: [
      { toolCalls: [createNodes(`{${node},"prompt":"A paper`)] },
      { toolCalls: [createNodes(`{${node},"title":"Paper boat"}`)] },
      recovered,
      leaveIt,
    ],
  },
  /** A call in which the prompt became a part of a field's name. */
  'slipped-call': {
    steps: [
      { toolCalls: [createNodes(`{${node},"title\\":\\"Paper boat\\",\\"prompt":"A boat"}`)] },
      recovered,
      leaveIt,
    ],
  },
  'unknown-tool': { steps: [{ toolCalls: [{ name: 'imageEdit', input: {} }] }, recovered] },
  /** Two calls of one run with the same id. */
  'same-id': {
    steps: [
      { toolCalls: [createNodes(`{${node},"title":"First boat"}`, 'call_0')] },
      { toolCalls: [createNodes(`{${node},"title":"Second boat"}`, 'call_0')] },
      recovered,
      leaveIt,
    ],
  },
  /** Writes a tool call into the text instead of making it. */
  'written-call': {
    steps: [{ text: 'I place it. <tool_call><function=createNodes></function></tool_call>' }],
  },
  /** Answers with text although it is forced to load a skill. */
  stubborn: { isStubborn: true, steps: [{ text: WORDS }] },

  declined: { steps: [{ refusal: 'I can’t help with that.' }] },
  filtered: { steps: [{ finishReason: 'content_filter' }] },
  'too-long': { steps: [{ text: 'The boat sails on and', finishReason: 'length' }] },
  nothing: { steps: [{}] },
};
