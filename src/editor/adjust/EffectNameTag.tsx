import { Eye } from 'lucide-react';
import { PanelNote } from '../ToolPanel.tsx';

interface EffectNameTagProps {
  label: string;
  /** Says how to compare with the picture as it is without it. */
  isExplained: boolean;
}

/** Names what the slider sets. */
export const EffectNameTag = ({ label, isExplained }: EffectNameTagProps) => (
  <PanelNote>
    {isExplained && (
      <>
        Hold <Eye size={14} role="img" aria-label="the eye" /> to see it without{' '}
      </>
    )}
    <strong data-testid="image-edit-effect-name">{label}</strong>
  </PanelNote>
);
