import { Clapperboard, Image } from 'lucide-react';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { Mark } from '../../ui/mark.tsx';
import { ProviderMark } from '../../ui/provider-mark.tsx';

interface ModelProviderIconProps {
  provider: string | undefined;
  mediaType: 'image' | 'video';
}

/** The logo of a model's provider, or an icon for its kind of media. */
export function ModelProviderIcon({ provider, mediaType }: ModelProviderIconProps) {
  if (provider === MORLAVEX_PROVIDER_ID) return <Mark size={14} />;
  const Icon = mediaType === 'video' ? Clapperboard : Image;
  return (
    <ProviderMark provider={provider ?? ''} size={14} fallback={<Icon size={14} aria-hidden />} />
  );
}
