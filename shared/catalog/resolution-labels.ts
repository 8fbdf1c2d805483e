/** With OpenAI's own key, a resolution chooses how carefully the picture is drawn, and not its size. */
const OPENAI_LABELS: Readonly<Record<string, string>> = {
  '1K': 'Low',
  '2K': 'Medium',
  '4K': 'High',
};

/** The name of a resolution, as people choose it for this model. */
export const labelOfResolution = (modelId: string | undefined, resolution: string) =>
  (modelId === 'gpt-image-2' && OPENAI_LABELS[resolution]) || resolution;
