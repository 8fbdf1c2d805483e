/**
 * Models that their service has ended or will end, with the day. After it they can't be chosen any more,
 * but stay in the catalog, so that nodes that have them can show why they can't be generated.
 */
const ENDS: Readonly<Record<string, string>> = {
  'veo-3.1': '2026-10-22',
  'veo-3.1-fast': '2026-10-22',
  'veo-3.1-lite': '2026-10-22',
  'gpt-image-2': '2027-02-10',
};

export const isEndedModel = ({ id }: { id: string }) => Date.now() >= Date.parse(ENDS[id] ?? '');
