import { clamp } from '../../../shared/clamp.ts';
import type { ImageEffectsUniforms } from '../../../shared/image-edit-effects.ts';
import type { NormalizedRect, Size } from '../model/geometry.ts';
import { DENOISE, DETAIL, TONE, VERTEX } from './effect-shaders.ts';

/** The part of the picture to render, and the size at which the whole picture is shown. */
export interface EffectsFrame {
  /** Effects that compare neighbouring pixels take their distances from this size. */
  shownSize: Size;
  part: NormalizedRect;
}

const NEUTRAL = 0.00001;
const SMALLEST_BAND = 2 ** 16;
const LARGEST_BAND = 2 ** 22;
const BAND_MS = 10;
const TONE_KEYS = [
  'exposure',
  'brilliance',
  'highlights',
  'shadows',
  'contrast',
  'brightness',
  'blackPoint',
  'saturation',
  'vibrance',
  'warmth',
  'tint',
  'grayscale',
] as const;

/** The passes that would change the picture with these values. */
function passesFor(values: ImageEffectsUniforms) {
  const isSet = (value: number) => Math.abs(value) > NEUTRAL;
  const withLook = (own: number, look: number) => isSet(own + look * values.filterMix);
  const isToned = isSet(values.filterMix) || TONE_KEYS.some((key) => isSet(values[key]));
  const isDetailed =
    withLook(values.sharpness, values.filterSharpness) ||
    withLook(values.definition, values.filterDefinition) ||
    withLook(values.vignette, values.filterVignette);
  return [
    ...(isSet(values.noiseReduction) ? [DENOISE] : []),
    ...(isToned ? [TONE] : []),
    ...(isDetailed ? [DETAIL] : []),
  ];
}

export const isNeutral = (values: ImageEffectsUniforms) => passesFor(values).length === 0;

/** Renders the effects on the graphics processor. */
export class ImageEffectsRenderer {
  readonly maxTextureSize: number;
  readonly #canvas = new OffscreenCanvas(1, 1);
  readonly #gl: WebGL2RenderingContext;
  readonly #programs = new Map<string, Program>();
  /** How many pixels to draw in one go, so that the window can draw its own frames in between. */
  #bandPixels = SMALLEST_BAND;
  #image: { source: OffscreenCanvas; texture: WebGLTexture } | undefined;
  /** Two buffers that the passes draw into in turn. */
  #buffers: { texture: WebGLTexture; framebuffer: WebGLFramebuffer }[] = [];

  constructor(onLost: () => void) {
    this.#canvas.addEventListener('webglcontextlost', onLost);
    const gl = this.#canvas.getContext('webgl2', {
      // The buffer is kept, since one picture is drawn over several tasks.
      antialias: false,
      depth: false,
      preserveDrawingBuffer: true,
      powerPreference: 'high-performance',
    });
    if (!gl) throw new Error('The graphics processor is unavailable.');
    this.#gl = gl;
    this.maxTextureSize = gl.getParameter(gl.MAX_TEXTURE_SIZE) || 4096;
  }

  get isLost() {
    return this.#gl.isContextLost();
  }

  /** Sets the picture to render. The result has the same size. */
  setImage(image: OffscreenCanvas) {
    if (this.#image?.source === image) return;
    const { width, height } = image;
    if (Math.max(width, height) > this.maxTextureSize) {
      throw new Error(`Image exceeds this GPU's ${this.maxTextureSize}px texture limit.`);
    }
    this.dropImage();
    const gl = this.#gl;
    Object.assign(this.#canvas, { width, height });
    gl.viewport(0, 0, width, height);
    this.#image = { source: image, texture: this.#createTexture() };
    gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, true);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, true);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, gl.RGBA, gl.UNSIGNED_BYTE, image);
  }

  /** Renders the picture. `pause` is awaited between the steps and may throw to cancel them. */
  async render(
    values: ImageEffectsUniforms,
    { shownSize, part }: EffectsFrame,
    pause: () => Promise<void>,
  ): Promise<ImageBitmap> {
    const gl = this.#gl;
    if (this.isLost) throw new Error('GPU image renderer context was lost.');
    if (!this.#image) throw new Error('GPU image texture is unavailable.');
    const uniforms: Record<string, number | number[]> = {
      uTexelSize: [1 / (shownSize.width * part.width), 1 / (shownSize.height * part.height)],
      uAspectRatio: shownSize.width / shownSize.height,
      // WebGL counts rows from the bottom.
      uPart: [part.x, 1 - part.y - part.height, part.width, part.height],
    };
    for (const [key, value] of Object.entries(values)) {
      uniforms[`u${key[0]?.toUpperCase()}${key.slice(1)}`] = value;
    }
    let source = this.#image.texture;
    const passes = passesFor(values);
    for (const [index, fragment] of passes.entries()) {
      const target = index < passes.length - 1 ? this.#buffer(index % 2) : undefined;
      gl.bindFramebuffer(gl.FRAMEBUFFER, target?.framebuffer ?? null);
      gl.bindTexture(gl.TEXTURE_2D, source);
      this.#program(fragment).choose(uniforms);
      await this.#drawInBands(pause);
      if (target) source = target.texture;
    }
    if (this.isLost) throw new Error('GPU image renderer context was lost.');
    return this.#canvas.transferToImageBitmap();
  }

  /**
   * Draws the picture in bands: the window is drawn by the same processor and gets its turn between
   * them.
   */
  async #drawInBands(pause: () => Promise<void>) {
    const gl = this.#gl;
    const { width, height } = this.#canvas;
    gl.enable(gl.SCISSOR_TEST);
    for (let top = 0; top < height; ) {
      const rows = clamp(Math.floor(this.#bandPixels / width), 1, height - top);
      const start = performance.now();
      gl.scissor(0, top, width, rows);
      gl.drawArrays(gl.TRIANGLES, 0, 3);
      // Reading a pixel waits until the band is drawn.
      gl.readPixels(0, top, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
      const took = performance.now() - start;
      this.#bandPixels = clamp((rows * width * BAND_MS) / took, SMALLEST_BAND, LARGEST_BAND);
      top += rows;
      if (top < height) await pause();
    }
  }

  #program(fragment: string) {
    const program = this.#programs.get(fragment) ?? createProgram(this.#gl, fragment);
    this.#programs.set(fragment, program);
    return program;
  }

  #createTexture() {
    const gl = this.#gl;
    const texture = gl.createTexture();
    gl.bindTexture(gl.TEXTURE_2D, texture);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
    return texture;
  }

  #buffer(index: number) {
    const known = this.#buffers[index];
    if (known) return known;
    const gl = this.#gl;
    const texture = this.#createTexture();
    const framebuffer = gl.createFramebuffer();
    gl.texStorage2D(gl.TEXTURE_2D, 1, gl.RGBA8, this.#canvas.width, this.#canvas.height);
    gl.bindFramebuffer(gl.FRAMEBUFFER, framebuffer);
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
    const buffer = { texture, framebuffer };
    this.#buffers[index] = buffer;
    return buffer;
  }

  /** Frees the picture's textures and the buffers. */
  dropImage() {
    this.#gl.deleteTexture(this.#image?.texture ?? null);
    for (const { texture, framebuffer } of this.#buffers) {
      this.#gl.deleteTexture(texture);
      this.#gl.deleteFramebuffer(framebuffer);
    }
    this.#buffers = [];
    this.#image = undefined;
    Object.assign(this.#canvas, { width: 1, height: 1 });
  }
}

type Program = ReturnType<typeof createProgram>;

function createProgram(gl: WebGL2RenderingContext, fragment: string) {
  const program = gl.createProgram();
  for (const [type, source] of [
    [gl.VERTEX_SHADER, VERTEX],
    [gl.FRAGMENT_SHADER, fragment],
  ] as const) {
    const shader = gl.createShader(type);
    // Only a lost context returns no shader. Drawing then reports the loss.
    if (!shader) continue;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS) && !gl.isContextLost()) {
    throw new Error(`An effect can't be drawn: ${gl.getProgramInfoLog(program)}`);
  }
  const count = gl.getProgramParameter(program, gl.ACTIVE_UNIFORMS) ?? 0;
  const names = Array.from({ length: count }, (_, index) => gl.getActiveUniform(program, index));
  const locations = names.map((info) => {
    const name = info?.name ?? '';
    return [name, gl.getUniformLocation(program, name)] as const;
  });
  return {
    /** Sets the uniforms that this program declares. */
    choose(values: Record<string, number | number[]>) {
      // biome-ignore lint/correctness/useHookAtTopLevel: it only sounds like one.
      gl.useProgram(program);
      for (const [name, location] of locations) {
        const value = values[name];
        if (typeof value === 'number') gl.uniform1f(location, value);
        else if (value?.length === 2) gl.uniform2fv(location, value);
        else if (value) gl.uniform4fv(location, value);
      }
    },
  };
}
