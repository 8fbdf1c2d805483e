import { Eye } from 'lucide-react';
import { PanelNote } from '../ToolPanel.tsx';

interface EffectNameTagProps {
  label: string;
  /** Adds how to compare with the picture without the effect. */
  isExplained: boolean;
}

/** The name of the effect that the slider changes. */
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
