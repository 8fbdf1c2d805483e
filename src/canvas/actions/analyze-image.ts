import { messageOf } from '../../../shared/failure.ts';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { callShell } from '../../backend/shell.ts';
import { timeZone } from '../../backend/time-zone.ts';
import { createConnectedNode } from '../../document/node-factory.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { explainFailure } from '../../generation/node-failure.ts';
import { getSignInIdToken } from '../../session/index.ts';
import { rememberProject } from '../../workflow/home.ts';
import { revealNewNodes } from '../view/focus.ts';
import { placeNewNode } from '../view/put-on-canvas.ts';
import type { ActionContext, CanvasAction } from './action.ts';
import { withoutFailure } from './dismiss-error.ts';

/** The node's picture, when the action was called for one node only. */
function pictureOf({ nodeIds: [id = '', ...others] }: ActionContext) {
  const source = others.length === 0 ? canvas.getNode(id) : undefined;
  const url = source && shownPicture(source)?.url;
  return url ? { source, url } : undefined;
}

/** Adds a text beside a picture that describes what can be seen on it. */
export const analyzeImage: CanvasAction = {
  id: 'analyze-image',
  label: 'Analyze Image',
  isAvailable: (context) => pictureOf(context) !== undefined,
  run(context) {
    const picture = pictureOf(context);
    if (!picture) return;
    const { source, url } = picture;
    const { viewport } = canvas.getState();
    const place = { side: 'right', dropPoint: context.point } as const;
    const { node } = createConnectedNode('Text', source, place, viewport, {
      model: 'Text',
      textMode: 'editing',
      status: 'loading',
    });
    const text = placeNewNode(node, source, { point: context.point });
    canvas.edit({ kind: 'add', nodes: [text] });
    canvas.select([text.id]);
    revealNewNodes([text], [source]);
    void fillWithAnalysis(text.id, url);
  },
};

/** Tries again for a text whose picture could not be analysed. Nothing when the picture is gone. */
export function analyzeAgain(textId: string) {
  const [sourceId = ''] = canvas.getNode(textId)?.parentIds ?? [];
  const source = canvas.getNode(sourceId);
  const url = source && shownPicture(source)?.url;
  if (!url) return;
  const patch = (text: WorkflowNode): NodePatch => ({ ...withoutFailure(text), status: 'loading' });
  canvas.changeWithoutUndo({ kind: 'patch', id: textId, patch });
  void fillWithAnalysis(textId, url);
}

async function fillWithAnalysis(id: string, url: string) {
  const itsProject = rememberProject();
  const patch = await analyzeImageToText(url);
  if (itsProject.isOpen()) canvas.changeWithoutUndo({ kind: 'patch', id, patch });
  // Whoever has come back meanwhile may have written the text.
  else await itsProject.changeStored({ kind: 'patch', id, patch, where: { prompt: '' } });
}

async function analyzeImageToText(imageUrl: string): Promise<NodePatch> {
  try {
    const idToken = (await getSignInIdToken()) ?? undefined;
    const { analysis } = await callShell('analyze-image', { imageUrl, idToken, ...timeZone() });
    const prompt = analysis.trim();
    if (prompt) return { prompt, status: 'idle' };
    throw new Error('The model returned no words for this picture. Try again.');
  } catch (error) {
    // As the text itself, the error would be handed on to other nodes.
    return explainFailure(messageOf(error) || 'The picture could not be analysed. Try again.');
  }
}
