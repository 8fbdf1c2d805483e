/*
 * Shows the zoom as a rounded percentage and offers presets for it. Choosing one derives a new
 * viewport from the stored one, hands it to the canvas surface and then closes the menu.
 */
import { useReadableZoom } from '../../canvas/surface/resting-zoom.ts';
import { setViewport } from '../../canvas/surface/surface-element.ts';
import { zoomViewport } from '../../document/places/viewport.ts';
import { canvas } from '../../document/store.ts';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import styles from './top-bar.module.css';

const PRESETS = [50, 75, 100, 125, 150];

export function ZoomMenu() {
  // Zoom is a factor: 0.754 becomes 75, so the preset of 75 is then marked as current too.
  const percent = useReadableZoom((zoom) => Math.round(zoom * 100));
  const zoomTo = (preset: number) => {
    const centre = { x: window.innerWidth / 2, y: window.innerHeight / 2 };
    // The viewport is read at the click, not at the last render. A preset of 125 is passed on as
    // 1.25.
    setViewport(zoomViewport(canvas.getState().viewport, preset / 100, centre));
  };
  return (
    <MenuButton
      testId="topbar-zoom"
      label="Zoom presets"
      className={styles.zoom}
      face={`${percent}%`}
      align="right"
      width={80}
    >
      {(close) => (
        <div data-silent="hover">
          {PRESETS.map((preset) => (
            <MenuItem
              key={preset}
              testId={`topbar-zoom-${preset}`}
              aria-current={preset === percent}
              onClick={() => {
                zoomTo(preset);
                close();
              }}
            >
              {preset}%
            </MenuItem>
          ))}
        </div>
      )}
    </MenuButton>
  );
}
