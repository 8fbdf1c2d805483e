/** The names of the metadata that may be sent to the gateway of the managed models. */
const GATEWAY_METADATA_ALLOWLIST = new Set([
  'app',
  'feature',
  'chat_id',
  'generation_id',
  'message_order',
  'model_alias',
  'surface',
  'intent',
  'modality',
  'provider',
  'usage_request_id',
  'reservation_id',
  'user_id',
  'litellm_trace_id',
]);
const LONGEST_TEXT = 128;

export function allowlistedGatewayMetadata(fields: Record<string, unknown>) {
  const metadata: Record<string, string | number | boolean> = { app: 'morlavex' };
  for (const [name, value] of Object.entries(fields)) {
    const key = name.trim();
    if (!GATEWAY_METADATA_ALLOWLIST.has(key)) continue;
    if (typeof value === 'boolean' || Number.isFinite(value)) {
      metadata[key] = value as boolean | number;
      continue;
    }
    const text = String(value ?? '').trim();
    if (text) metadata[key] = text.slice(0, LONGEST_TEXT);
  }
  return metadata;
}

/**
 * The metadata as JSON for a header. Other characters than ASCII are escaped, since headers can't
 * hold them.
 */
export const gatewayMetadataHeader = (fields: Record<string, unknown>) =>
  JSON.stringify(allowlistedGatewayMetadata(fields)).replace(
    /[^ -~]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
