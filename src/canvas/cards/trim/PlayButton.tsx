/*
 * Shows the play or stop control of a range editor; it keeps no state, and a press calls the same
 * `onPress` whether the range is playing or not.
 */
import { Play, Square } from 'lucide-react';
import { IconButton } from '../../../ui/icon-button.tsx';

interface PlayButtonProps {
  isPlaying: boolean;
  isDisabled: boolean;
  onPress(): void;
}

export function PlayButton({ isPlaying, isDisabled, onPress }: PlayButtonProps) {
  const Icon = isPlaying ? Square : Play;
  return (
    <IconButton
      label={isPlaying ? 'Stop' : 'Play'}
      testId="trim-play"
      disabled={isDisabled}
      onClick={onPress}
    >
      <Icon size={12} fill="currentColor" />
    </IconButton>
  );
}
