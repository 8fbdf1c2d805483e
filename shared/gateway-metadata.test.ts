/*
 * Checks which metadata fields are kept for the gateway, and that their JSON survives a header.
 */
import { expect, test } from 'vitest';
import { allowlistedGatewayMetadata, gatewayMetadataHeader } from './gateway-metadata.ts';

test('only listed fields with a value reach the gateway, in a form that a header takes', () => {
  const fields = {
    ' surface ': 'desktop',
    prompt: 'private',
    feature: '  ',
    chat_id: undefined,
    message_order: 0,
    user_id: `猫${'x'.repeat(200)}`,
  };
  const metadata = allowlistedGatewayMetadata(fields);
  expect(metadata).toEqual({
    app: 'morlavex',
    surface: 'desktop',
    message_order: 0,
    user_id: `猫${'x'.repeat(127)}`,
  });
  // `Headers` throws on a character like 猫, so this passes only if it was escaped. It takes one of
  // the 128 places, which leaves 127 for the x's.
  const headers = new Headers({ metadata: gatewayMetadataHeader(fields) });
  expect(JSON.parse(headers.get('metadata')!)).toEqual(metadata);
});
