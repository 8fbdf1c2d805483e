/*
 * Holds the wording that tells the model, and partly people, what each agent tool does. The
 * contract module joins both texts of an entry into the model's description and uses the first
 * alone for the definitions. The guidance carries what an input schema can't express, such as when
 * to call a tool, which tool comes next and when to leave a field out.
 */
import type { AgentToolName } from '../../../shared/agent/tool-names.ts';

/**
 * Both texts have to work in two settings. The role is also shown alone, so it must make sense
 * without the guidance. For the model the two are joined with a single space, so each should
 * consist of whole sentences with their own full stop.
 */
interface ToolDescription {
  /** What the tool does, also shown to people. */
  role: string;
  /** When and how to call it, only for the model. */
  guidance: string;
}

/**
 * The type demands an entry for each tool name, but nothing checks the words inside the texts.
 * Field names and values quoted here, such as `resultHandling`, "duplicate" or "targets_only",
 * have to be changed together with the schemas, or the model is told to send input that gets
 * refused. Some entries also lean on each other: `createNodes` leaves starting to `queueNodes`,
 * and `connectNodes` relies on the `clientRef` given at creation. `deleteNodes` forbids asking in
 * the chat because its definition already requires approval, and a question there would make the
 * user confirm twice.
 */
export const TOOL_DESCRIPTIONS: Readonly<Record<AgentToolName, ToolDescription>> = {
  loadSkill: {
    role: 'Reads one trusted skill.',
    guidance:
      'Start with skill-index, which knows the full catalogue and says what to read next; then load only the distinct craft skill or the exact model skill that the request needs. Pick an exact id from the listed choices and never invent ids with a provider in front.',
  },
  read_image: {
    role: 'Looks at a picture of the canvas and describes it.',
    guidance:
      'Call it when the answer depends on what the picture shows. Give the id of its node, or a trusted library or data URL, and in prompt what you want to know.',
  },
  analyze_video: {
    role: 'Watches a video of the canvas and describes what happens in it.',
    guidance:
      'Call it when the answer depends on motion, sound or timing. Give the id of its node, or a trusted library or data URL, and in prompt what you want to know.',
  },
  updateVideoProjectState: {
    role: 'Keeps a compact capsule of a video project for later turns.',
    guidance:
      'Use it for work that spans several clips and for accepted takes: what has to stay the same, which clip is current and what the accepted footage really shows. Give only what changed; the rest is kept.',
  },
  reviewGeneratedTake: {
    role: 'Reviews a generated take and keeps the verdict.',
    guidance:
      'Call it once a result exists or the user reports a failed take. With resultUrl the take is looked at; without it only your verdict and reason are kept.',
  },
  createNodes: {
    role: 'Creates nodes on the canvas.',
    guidance:
      'Always give a short title of 2 to 5 words taken from the subject of the prompt, never an empty one and never the whole prompt. Settings belong to the type of the node. For Image and Video put the exact imageModel or videoModel id and every explicit control (videoDuration, aspectRatio, resolution, videoMode, generateAudio) into settings, never only into the prompt. Use the duration that the user stated, else the listed one that fits the shot best. Choose Image for visual subjects and for characters described in words, Text for planning that stays text, and Style, Character, Product or Background only with an available referenceAssetId. This tool never starts generation: queueNodes does.',
  },
  updateNodes: {
    role: 'Changes nodes of the canvas.',
    guidance:
      'nodeType is the type that the target has now. Models and explicit controls go into the patch as settings, not into the prompt. Leave resultHandling at "auto": a new prompt then makes a copy of a generated Video, with its controls and inputs, and changes an Image in place. Say "in_place" only when the user explicitly wants the same node, and "duplicate" when they ask for a new variation.',
  },
  connectNodes: {
    role: 'Connects nodes, so that one becomes the input of the other.',
    guidance: 'Nodes created in this turn are addressed by their clientRef, all others by nodeId.',
  },
  disconnectNodes: {
    role: 'Removes connections between nodes.',
    guidance: 'The nodes themselves stay.',
  },
  deleteNodes: {
    role: 'Deletes nodes from the canvas.',
    guidance:
      'Call it as soon as the user asks to delete, and do not ask in the chat: in Request mode the application shows a confirmation tab by itself, in YOLO mode the nodes are deleted at once.',
  },
  readImageNodes: {
    role: 'Finds the pictures of up to four nodes.',
    guidance:
      'Use it when you know only the ids and need to see what the nodes hold. If the answer brings only addresses and no previews, read_image looks at a picture.',
  },
  queueNodes: {
    role: 'Starts the generation of nodes.',
    guidance:
      'Call it when the user wants to see results, as the execution intent of the turn says. Never call it after the user has declined or put off generating, or has only asked something. Always set mode: "targets_only" for targets that are ready by themselves, "dependency_graph" when generated inputs of theirs have to run first. Leave failurePolicy out: a failure then ends only what needs its result, and everything else goes on; with "continue_independent" such nodes wait until the user acts. Name the nodes in targets, each by nodeId or clientRef, as a real list and never as JSON in a text.',
  },
};
