const PREFIX = 'video_';
const DEPLOYMENT_ID = /^[\w.:/-]+$/;

/**
 * Puts the deployment that created a task into its id. The id otherwise contains only the model's
 * alias, and later requests could reach another deployment, which doesn't know the task.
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
