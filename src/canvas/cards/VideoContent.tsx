/*
 * Gives the shared frame for generated content its two video parts, the inputs and the results.
 */
import { GeneratedContent } from './GeneratedContent.tsx';
import { VideoInputs } from './VideoInputs.tsx';
import { VideoResults } from './VideoResults.tsx';

export const VideoContent = ({ id }: { id: string }) => (
  <GeneratedContent id={id} inputs={<VideoInputs id={id} />} results={<VideoResults id={id} />} />
);
