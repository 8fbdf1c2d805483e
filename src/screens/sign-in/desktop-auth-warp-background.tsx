/*
 * Draws the moving pattern behind the sign-in card and makes it cheaper or still where needed. The
 * graphics renderer is looked up once, when the module loads, and the wish for less motion is
 * followed while the component is mounted. Drawing by the processor stops the motion and also
 * lowers the pixel limit from 2,073,600 to 518,400, a quarter.
 */
import { Warp } from '@paper-design/shaders-react';
import { useEffect, useState } from 'react';
import styles from './desktop-auth-screen.module.css';

const lessMotion = matchMedia('(prefers-reduced-motion: reduce)');

/**
 * Without a graphics card, the processor would draw every frame and have no time left for typing and
 * clicking.
 */
const isDrawnByProcessor = /swiftshader|llvmpipe|softpipe|basic render/i.test(graphicsName());

function graphicsName() {
  const graphics = document.createElement('canvas').getContext('webgl2');
  const names = graphics?.getExtension('WEBGL_debug_renderer_info');
  return names ? String(graphics?.getParameter(names.UNMASKED_RENDERER_WEBGL)) : '';
}

export function DesktopAuthWarpBackground() {
  const [isStill, setStill] = useState(lessMotion.matches);
  useEffect(() => {
    // Reads the query again at each change, so a new system setting takes effect without a
    // restart.
    const follow = () => setStill(lessMotion.matches);
    lessMotion.addEventListener('change', follow);
    return () => lessMotion.removeEventListener('change', follow);
  }, []);

  return (
    <div className={styles.backdrop} aria-hidden>
      <Warp
        colors={['#121212', '#9470ff', '#121212', '#8838ff']}
        shape="checks"
        shapeScale={0.1}
        proportion={0.45}
        softness={1}
        distortion={0.22}
        swirl={0.72}
        swirlIterations={10}
        scale={1}
        rotation={0}
        speed={isStill || isDrawnByProcessor ? 0 : 0.65}
        minPixelRatio={1}
        maxPixelCount={isDrawnByProcessor ? 960 * 540 : 1920 * 1080}
        width="100%"
        height="100%"
      />
    </div>
  );
}
