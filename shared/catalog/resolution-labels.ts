/** The names of resolutions that don't make a picture of the size that they name. */
const LABELS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  // With OpenAI's own key, they choose how carefully the picture is drawn, and not its size.
  'gpt-image-2': { '1K': 'Low', '2K': 'Medium', '4K': 'High' },
  'runware-gpt-image-2': { '2K': '1.5K', '4K': '2K' },
};

/** The name of a resolution, as people choose it for this model. */
export const labelOfResolution = (modelId: string | undefined, resolution: string) =>
  LABELS[modelId ?? '']?.[resolution] ?? resolution;
