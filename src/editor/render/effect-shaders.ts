/**
 * The shaders of the three passes: first noise reduction, then light and colour, then edges and
 * vignette. Each pass reads the result of the one before. Colours are calculated in linear light;
 * transparency never changes.
 */

export const VERTEX = `#version 300 es
  out vec2 vTextureCoord;
  void main() {
    // One triangle that covers the whole canvas.
    vTextureCoord = vec2((gl_VertexID << 1) & 2, gl_VertexID & 2);
    gl_Position = vec4(vTextureCoord * 2.0 - 1.0, 0.0, 1.0);
  }
`;

/**
 * Each pass starts with this text, which has to stay first because GLSL accepts `#version` only at
 * the very beginning. It declares `changed`, and every pass must define it, since `main` calls it.
 * Colours are stored multiplied by their alpha: 0.25 at alpha 0.5 is worked on as 0.5, made
 * linear, and multiplied by 0.5 again at the end. Nearly transparent pixels return early, which
 * also avoids dividing by zero. In `ringMean`, transparent neighbours count as the centre's own
 * luminance, so the border of a transparent area isn't taken for an edge. `ownPixel` reads exactly
 * one pixel, without the filtering that `neighbor` may get.
 */
const COMMON = `#version 300 es
  precision highp float;
  uniform sampler2D uTexture;
  /**
   * The distance between two neighbouring pixels of the picture as it is shown. Its file may be finer.
   */
  uniform vec2 uTexelSize;
  in vec2 vTextureCoord;
  out vec4 outColor;

  const float NOTHING = 0.00001;

  vec3 toLinear(vec3 c) {
    return mix(c / 12.92, pow((c + 0.055) / 1.055, vec3(2.4)), step(0.04045, c));
  }
  vec3 toScreen(vec3 color) {
    vec3 c = max(color, 0.0);
    return mix(12.92 * c, 1.055 * pow(c, vec3(1.0 / 2.4)) - 0.055, step(0.0031308, c));
  }
  vec3 workingColor(vec4 pixel) { return toLinear(clamp(pixel.rgb / pixel.a, 0.0, 1.0)); }
  float luminance(vec3 c) { return dot(c, vec3(0.2126, 0.7152, 0.0722)); }

  vec4 ownPixel() { return texelFetch(uTexture, ivec2(gl_FragCoord.xy), 0); }
  vec4 neighbor(float x, float y) {
    return texture(uTexture, vTextureCoord + vec2(x, y) * uTexelSize);
  }
  float alphaAwareLuma(vec4 pixel, float fallback) {
    return pixel.a <= NOTHING ? fallback : luminance(workingColor(pixel));
  }
  float ringMean(float r, float fallback) {
    return (
      alphaAwareLuma(neighbor(r, 0.0), fallback) + alphaAwareLuma(neighbor(-r, 0.0), fallback) +
      alphaAwareLuma(neighbor(0.0, r), fallback) + alphaAwareLuma(neighbor(0.0, -r), fallback) +
      alphaAwareLuma(neighbor(r, r), fallback) + alphaAwareLuma(neighbor(-r, r), fallback) +
      alphaAwareLuma(neighbor(r, -r), fallback) + alphaAwareLuma(neighbor(-r, -r), fallback)
    ) / 8.0;
  }

  vec3 changed(vec3 color);
  void main() {
    vec4 pixel = ownPixel();
    outColor = pixel.a <= NOTHING
      ? pixel
      : vec4(clamp(toScreen(changed(workingColor(pixel))), 0.0, 1.0) * pixel.a, pixel.a);
  }
`;

/** Smooths pixels that differ little from their neighbours, and leaves edges sharp. */
export const DENOISE = `${COMMON}
  uniform float uNoiseReduction;

  void addBilateral(inout vec4 sum, vec3 center, float sigma, float weight, vec4 pixel) {
    if (pixel.a <= NOTHING) return;
    vec3 color = workingColor(pixel);
    float difference = abs(luminance(color) - luminance(center));
    float w = weight * exp(-difference / sigma) * exp(-distance(color, center) / (3.0 * sigma));
    sum += vec4(color * w, w);
  }

  vec3 changed(vec3 color) {
    float sigma = mix(0.012, 0.075, uNoiseReduction);
    vec4 sum = vec4(color, 1.0);
    for (float x = -1.0; x <= 1.0; x++) {
      for (float y = -1.0; y <= 1.0; y++) {
        if (x == 0.0 && y == 0.0) continue;
        addBilateral(sum, color, sigma, x == 0.0 || y == 0.0 ? 1.0 : 0.72, neighbor(x, y));
      }
    }
    return mix(color, sum.rgb / max(sum.a, 0.0001), 0.88 * uNoiseReduction);
  }
`;

/**
 * The picture's own settings make `base`, then the filter's settings are applied on top of `base`,
 * and `uFilterMix` blends the two. Both rounds share `detail`, measured before any change, because
 * neighbours can only be read from the pass's input. The order in `applyToneColor` matters: each
 * tone curve takes the luminance the previous one left. `contrastTone` turns around 0.18, where
 * both branches give 0.18, so there is no jump; at amount 1, a luminance of 0.09 falls to about
 * 0.031. Colours outside the displayable range lose chroma in up to six steps of 0.82, which keeps
 * their hue, before the final clamp.
 */
export const TONE = `${COMMON}
  uniform float uFilterMix;
  uniform float uExposure, uFilterExposure, uBrilliance, uFilterBrilliance;
  uniform float uHighlights, uFilterHighlights, uShadows, uFilterShadows;
  uniform float uContrast, uFilterContrast, uBrightness, uFilterBrightness;
  uniform float uBlackPoint, uFilterBlackPoint, uSaturation, uFilterSaturation;
  uniform float uVibrance, uFilterVibrance, uWarmth, uFilterWarmth;
  uniform float uTint, uFilterTint, uGrayscale, uFilterGrayscale;

  // GLSL reads matrices by columns, but these are written in rows, so vectors are multiplied from the
  // left.
  const mat3 LINEAR_TO_CONES = mat3(
    0.31399022, 0.63951294, 0.04649755,
    0.15537241, 0.75789446, 0.08670142,
    0.01775239, 0.10944209, 0.87256922
  );
  const mat3 CONES_TO_LINEAR = mat3(
    5.47221206, -4.64196010, 0.16963708,
    -1.12524190, 2.29317094, -0.16789520,
    0.02980165, -0.19318073, 1.16364789
  );
  const mat3 LINEAR_TO_LMS = mat3(
    0.4122214708, 0.5363325363, 0.0514459929,
    0.2119034982, 0.6806995451, 0.1073969566,
    0.0883024619, 0.2817188376, 0.6299787005
  );
  const mat3 LMS_TO_OKLAB = mat3(
    0.2104542553, 0.7936177850, -0.0040720468,
    1.9779984951, -2.4285922050, 0.4505937099,
    0.0259040371, 0.7827717662, -0.8086757660
  );
  const mat3 OKLAB_TO_LMS = mat3(
    1.0, 0.3963377774, 0.2158037573,
    1.0, -0.1055613458, -0.0638541728,
    1.0, -0.0894841775, -1.2914855480
  );
  const mat3 LMS_TO_LINEAR = mat3(
    4.0767416621, -3.3077115913, 0.2309699292,
    -1.2684380046, 2.6097574011, -0.3413193965,
    -0.0041960863, -0.7034186147, 1.7076147010
  );

  vec3 signedCubeRoot(vec3 v) { return sign(v) * pow(abs(v), vec3(1.0 / 3.0)); }
  vec3 linearToOklab(vec3 c) { return signedCubeRoot(c * LINEAR_TO_LMS) * LMS_TO_OKLAB; }
  vec3 oklabToLinear(vec3 lab) {
    vec3 lms = lab * OKLAB_TO_LMS;
    return (lms * lms * lms) * LMS_TO_LINEAR;
  }

  float unit(float value) { return clamp(value, 0.0, 1.0); }
  vec3 withLuminance(vec3 c, float target) {
    float y = luminance(c);
    return y > NOTHING ? c * (target / y) : vec3(target);
  }

  vec3 applyWhiteBalance(vec3 color, float warmth, float tint) {
    vec3 gains = exp(vec3(0.075, 0.055, -0.12) * warmth);
    vec3 balanced = max(((color * LINEAR_TO_CONES) * gains) * CONES_TO_LINEAR, 0.0);
    vec3 tinted = balanced * exp(vec3(0.07, -0.1, 0.07) * tint);
    float y = luminance(tinted);
    return y > NOTHING ? tinted * (luminance(balanced) / y) : tinted;
  }

  float signedTone(float l, float amount) {
    float x = unit(l);
    return amount >= 0.0 ? x + amount * (sqrt(x) - x) : x - amount * (x * x - x);
  }

  float contrastTone(float l, float amount) {
    float x = unit(l);
    float power = exp2(1.35 * amount);
    return x < 0.18
      ? 0.18 * pow(x / 0.18, power)
      : 1.0 - 0.82 * pow((1.0 - x) / 0.82, power);
  }

  float brillianceTone(float l, float detail, float amount) {
    float lift = max(0.0, amount);
    float hold = 0.12 * lift * smoothstep(0.5, 0.95, l) * unit(2.0 * (l - 0.5));
    float deepen = 0.48 * max(0.0, -amount) * (l * l - l);
    float midtones = smoothstep(0.05, 0.32, l) * (1.0 - smoothstep(0.72, 0.98, l));
    return l + 0.52 * lift * (sqrt(l) - l) - hold + deepen + 0.16 * amount * detail * l * midtones;
  }

  float blackPointTone(float l, float amount) {
    float clipped = 0.16 * amount;
    return amount >= 0.0
      ? max(0.0, (l - clipped) / max(0.001, 1.0 - clipped))
      : l - 0.13 * amount * pow(1.0 - l, 5.0);
  }

  vec3 perceptualColor(vec3 color, float saturation, float vibrance, float grayscale) {
    vec3 lab = linearToOklab(max(color, 0.0));
    float chroma = length(lab.yz);
    float hue = chroma > 0.0 ? atan(lab.z, lab.y) : 0.0;
    if (hue < 0.0) hue += 6.283185307179586;
    float skin = smoothstep(0.28, 0.48, hue) * (1.0 - smoothstep(1.12, 1.42, hue))
      * smoothstep(0.025, 0.075, chroma) * (1.0 - smoothstep(0.28, 0.42, chroma));
    float muted = 1.0 - smoothstep(0.035, 0.18, chroma);
    float weight = vibrance >= 0.0
      ? muted * (1.0 - 0.82 * skin)
      : (0.72 + 0.28 * muted) * (1.0 - 0.34 * skin);
    lab.yz *= max(0.0, (1.0 + saturation) * (1.0 + vibrance * weight)) * (1.0 - grayscale);

    vec3 result = oklabToLinear(lab);
    for (int i = 0; i < 6; i++) {
      // Pure colours lie exactly on the border, where rounding errors would decide, so a small tolerance
      // is allowed.
      vec3 outside = abs(result - clamp(result, 0.0, 1.0));
      if (max(outside.r, max(outside.g, outside.b)) <= 0.0001) break;
      lab.yz *= 0.82;
      result = oklabToLinear(lab);
    }
    return clamp(result, 0.0, 1.0);
  }

  vec3 applyToneColor(
    vec3 color, float detail, float exposure, float brilliance, float highlights, float shadows,
    float contrast, float brightness, float blackPoint, float saturation, float vibrance,
    float warmth, float tint, float grayscale
  ) {
    vec3 c = applyWhiteBalance(color, warmth, tint) * exp2(exposure);
    c = withLuminance(c, unit(brillianceTone(unit(luminance(c)), detail, brilliance)));

    float l = unit(luminance(c));
    float dark = 1.0 - smoothstep(0.08, 0.58, l);
    float bright = smoothstep(0.42, 0.94, l);
    l = mix(l, signedTone(l, 0.82 * shadows), dark);
    l = mix(l, signedTone(l, 0.82 * highlights), bright);
    c = withLuminance(c, unit(l));

    l = pow(unit(luminance(c)), exp2(-0.78 * brightness));
    c = withLuminance(c, unit(blackPointTone(contrastTone(l, contrast), blackPoint)));
    return perceptualColor(c, saturation, vibrance, grayscale);
  }

  vec3 changed(vec3 color) {
    float detail = 0.0;
    if (uBrilliance != 0.0 || uFilterBrilliance != 0.0) {
      float y = luminance(color);
      detail = (y - ringMean(3.0, y)) / max(0.08, y);
    }
    vec3 base = applyToneColor(
      color, detail, uExposure, uBrilliance, uHighlights, uShadows, uContrast, uBrightness,
      uBlackPoint, uSaturation, uVibrance, uWarmth, uTint, uGrayscale
    );
    if (uFilterMix <= NOTHING) return base;
    vec3 look = applyToneColor(
      base, detail, uFilterExposure, uFilterBrilliance, uFilterHighlights, uFilterShadows,
      uFilterContrast, uFilterBrightness, uFilterBlackPoint, uFilterSaturation, uFilterVibrance,
      uFilterWarmth, uFilterTint, uFilterGrayscale
    );
    return mix(base, look, uFilterMix);
  }
`;

/**
 * Filter amounts are added to the picture's own and then clamped: 0.7 plus 0.6 at a mix of 0.5
 * gives 1.0. The `edges` windows leave out faint differences, which are mostly noise, and strong
 * edges, which would get halos. With sharpness 1, luminance 0.5 and a difference of 0.1, the
 * target is 0.615. `uPart` places the pixel in the whole picture, so a part rendered alone gets
 * the same vignette; at 1 it leaves about a quarter of the light in the corners. The ring radii of
 * the three passes add up to 1 + 3 + 3.5 = 7.5 shown pixels per axis, so larger ones need a larger
 * `REACH` in edited-crop.ts.
 */
export const DETAIL = `${COMMON}
  uniform float uFilterMix, uAspectRatio;
  uniform float uSharpness, uFilterSharpness, uDefinition, uFilterDefinition;
  uniform float uVignette, uFilterVignette;
  /** The rendered part within the whole picture: its corner and its size. */
  uniform vec4 uPart;

  vec3 scaledTo(vec3 color, float from, float target) {
    return from > NOTHING ? color * (target / from) : vec3(target);
  }

  vec3 changed(vec3 color) {
    float sharpness = clamp(uSharpness + uFilterSharpness * uFilterMix, 0.0, 1.0);
    float definition = clamp(uDefinition + uFilterDefinition * uFilterMix, 0.0, 1.0);
    float vignette = clamp(uVignette + uFilterVignette * uFilterMix, -1.0, 1.0);
    vec3 c = color;
    float l = luminance(c);
    if (definition > 0.0) {
      float broad = l - ringMean(3.5, l);
      float fine = abs(l - ringMean(1.0, l));
      float midtones = smoothstep(0.035, 0.25, l) * (1.0 - smoothstep(0.72, 0.98, l));
      float edges = smoothstep(0.004, 0.045, abs(broad)) * (1.0 - smoothstep(0.2, 0.42, abs(broad)));
      float noise = 1.0 - smoothstep(0.01, 0.055, fine);
      float target = clamp(l + 0.9 * broad * definition * midtones * edges * noise, 0.0, 1.0);
      c = scaledTo(c, l, target);
      l = target;
    }
    if (sharpness > 0.0) {
      float fine = l - ringMean(1.0, l);
      float edges = smoothstep(0.003, 0.022, abs(fine)) * (1.0 - smoothstep(0.16, 0.34, abs(fine)));
      float target = clamp(l + 1.15 * fine * sharpness * edges, 0.0, 1.0);
      c = scaledTo(c, l, target);
    }
    if (vignette != 0.0) {
      vec2 p = (uPart.xy + vTextureCoord * uPart.zw - 0.5) * vec2(uAspectRatio, 1.0);
      float r = length(p) / max(0.0001, sqrt(0.25 * uAspectRatio * uAspectRatio + 0.25));
      c *= exp2(-2.025 * vignette * smoothstep(0.5, 1.0, r));
    }
    return c;
  }
`;
