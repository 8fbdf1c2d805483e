import { Failure } from '../../../shared/failure.ts';
import type { Fields } from '../../../shared/fields.ts';
import { followTask, taskEnded } from '../../../shared/services/follow-task.ts';
import {
  paidRequest,
  requireOrdered,
  uploadInputs,
} from '../../../shared/services/paid-request.ts';
import type { ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';
import { askKie, kieAddress, refusalOf, taskIdOf } from './api.ts';
import { getKieJobTaskRecord, kieTaskKindOf } from './tasks.ts';
import { replaceMediaByAddresses } from './uploads.ts';

/** A task for Kie. Its fields can contain media as data URLs or web addresses. */
export interface KieTaskOrder {
  /** Kie's name of the model. */
  model: string;
  fields: Fields;
  callBackUrl?: string;
  /** The name in error messages, such as "Kie Veo" in "Kie Veo generation failed". */
  label: string;
  /** The name in messages about a refused order, if it differs. */
  api?: string;
  /** The name in progress reports, such as "Veo". */
  what?: string;
}

const PATHS = { jobs: '/api/v1/jobs/createTask', veo: '/api/v1/veo/generate' };
const PAUSES_MS = { jobs: 3000, veo: 5000 };

type Watch = Pick<
  Order<ImageAdapterRequest>,
  'apiKey' | 'modelId' | 'onStatus' | 'cancelSignal' | 'signal'
>;

/** Uploads the media of a task, submits it once and waits for its result. */
export async function runKieTask(
  { fields, model, callBackUrl, label, api = label, what = api }: KieTaskOrder,
  { apiKey, modelId, limitMs, ...watch }: Watch & { limitMs: number },
) {
  const { onStatus, signal } = watch;
  const providerTaskKind = kieTaskKindOf(modelId);
  const input = await uploadInputs('Kie', watch, () =>
    replaceMediaByAddresses(fields, apiKey, watch.cancelSignal),
  );
  const body = providerTaskKind === 'veo' ? { model, ...input } : { model, input, callBackUrl };
  onStatus?.({ phase: 'submitting', label: 'Submitting to Kie', detail: `Creating ${what} task` });
  const order = async () => {
    const answer = await askKie(kieAddress(PATHS[providerTaskKind]), { apiKey, body });
    if (answer.code === 200) return answer;
    throw refusalOf(answer, `${api} API error`, 'Failed to create task');
  };
  const answer = await paidRequest('Kie', order, watch);
  const taskId = requireOrdered(taskIdOf(answer), `No task ID returned from ${api} API.`);

  const report = (providerState: string, detail: string) =>
    onStatus?.({
      phase: 'running',
      label: 'Waiting on Kie',
      detail,
      providerState,
      providerTaskId: taskId,
      providerTaskKind,
    });
  report('queued', `${what[0]!.toUpperCase()}${what.slice(1)} task accepted by provider`);
  const task = await followTask(() => getKieJobTaskRecord({ taskId, modelId, apiKey }), {
    service: 'Kie',
    limitMs,
    pauseMs: PAUSES_MS[providerTaskKind],
    signal,
    describeEnd: ({ errorMessage }) => taskEnded(`${label} failed: ${errorMessage}`),
    describeTimeout: (cause) => new Failure(`${label} timed out`, { cause }),
    onPending: ({ providerState }) => report(providerState, `Task status: ${providerState}`),
  });
  return { ...task, resultUrls: task.resultUrls!, taskId, providerTaskKind };
}
