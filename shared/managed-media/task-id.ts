const PREFIX = 'video_';
const DEPLOYMENT_ID = /^[\w.:/-]+$/;

/**
 * A task's id names the model's alias, behind which there may be several deployments. With the
 * deployment that created the task in its place, later requests reach the one that knows it.
 */
export function pinLiteLLMVideoTaskId(taskId: string, deploymentId: string) {
  const id = taskId.trim();
  const deployment = deploymentId.trim();
  if (!id.startsWith(PREFIX) || !DEPLOYMENT_ID.test(deployment)) return id;
  const text = decode(id.slice(PREFIX.length));
  if (!text.startsWith('litellm:custom_llm_provider:') || !text.includes(';model_id:')) return id;
  const pinned = text.replace(/;model_id:[^;]*;/, () => `;model_id:${deployment};`);
  return PREFIX + btoa(pinned);
}

function decode(base64: string) {
  try {
    return atob(base64);
  } catch {
    return '';
  }
}
