/*
 * Makes a trimmed clip or sound for a node from the media connected to it. The source and range
 * are checked before a service is called, and a problem is thrown, so that the runner's failure
 * handling can show it on the node. The result is stored together with the source it came from.
 */
import { Failure } from '../../shared/failure.ts';
import { toLibraryUrl } from '../../shared/library-url.ts';
import { getTrimSource, trimKindOf } from '../document/inputs/trim-source.ts';
import { freshMediaUrl } from '../document/results/media-key.ts';
import { stateWithoutRun } from '../document/results/state-without-run.ts';
import type { Maker } from './node-run.ts';

/** Cuts the node's range out of the connected clip or sound. */
export const trimMedia: Maker = async (run, _workflowId, { trimVideo, trimAudio }) => {
  // These values stay as ordered, and are compared with the node's latest ones once the cut is
  // made.
  const { id: nodeId, trimStart, trimEnd } = run.node;
  const kind = trimKindOf(run.node);
  const source = getTrimSource(run.node, run.nodes);
  if (!source) throw new Failure(`Cannot trim ${kind}: source ${kind} has no result.`);
  const range = { startTime: trimStart ?? 0, endTime: trimEnd ?? 0 };
  // Missing ends count as 0, so a node without a range is refused, as is 3 to 3. The negated
  // comparison also catches NaN.
  if (!(range.startTime < range.endTime)) {
    throw new Failure(`Cannot trim ${kind}: trimStart must be less than trimEnd.`);
  }

  const { id: parentNodeId, type: parentNodeType, resultUrl: sourceUrl } = source;
  const address = toLibraryUrl(sourceUrl);
  const { url } = await (kind === 'video'
    ? trimVideo({ videoUrl: address, ...range, nodeId })
    : trimAudio({ audioUrl: address, ...range, nodeId }));
  if (!url) throw new Failure(`No trimmed ${kind} returned from server`);
  const resultUrl = freshMediaUrl(url);
  // In the undo history the node can have other ranges, which this result doesn't match.
  run.change((latest) =>
    latest.trimStart === trimStart && latest.trimEnd === trimEnd
      ? {
          status: 'success',
          resultUrl,
          firstFrame: undefined,
          lastFrame: undefined,
          providerGeneration: undefined,
          generationInputs: [
            {
              parentNodeId,
              parentNodeType,
              sourceUrl,
              role: kind === 'video' ? 'video-source' : 'reference-audio',
              sourceKind: kind === 'video' ? 'video-result' : 'result-url',
            },
          ],
        }
      : stateWithoutRun(latest),
  );
};
