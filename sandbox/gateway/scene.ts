/*
 * Turns a prompt and a seed into a group of SVG elements. paintScene looks for known words, builds
 * one View and hands it to the painters, whose strings are joined from back to front. The painters
 * draw from the same random source, so the order of draws is part of the picture: one more draw
 * changes what follows for the same seed. The gradient ids are fixed names, so two scenes in one
 * SVG document would clash.
 */
import { createRandom, type Random } from './random.ts';

export interface Size {
  width: number;
  height: number;
}

/**
 * The colours of a time of day: the sky from top to horizon, the light, and things in the
 * foreground.
 */
interface Hour {
  /**
   * Six hex digits after a #, because mix reads them at fixed positions.
   */
  sky: readonly [string, string, string];
  light: string;
  near: string;
}

/**
 * The satisfies check keeps the names of the entries, from which HOUR_WORDS takes its keys.
 * paintSky recognises night by the identity of its object, so a copy of it would have no stars.
 */
const HOURS = {
  dawn: { sky: ['#27355f', '#a56f92', '#ffcda6'], light: '#fff1d8', near: '#1b2036' },
  day: { sky: ['#2c689f', '#7db2d3', '#e9efdc'], light: '#fffdf0', near: '#12303a' },
  dusk: { sky: ['#1c193e', '#a8476b', '#ffa865'], light: '#ffe3b3', near: '#150f27' },
  night: { sky: ['#040818', '#10234a', '#3a6192'], light: '#eaf1ff', near: '#040713' },
  fog: { sky: ['#46535c', '#8b989c', '#cfd5d0'], light: '#f4f7f4', near: '#1a2429' },
} satisfies Record<string, Hour>;

/** The beginnings of words that choose the time of day. The first line with a match counts. */
const HOUR_WORDS = {
  night: 'night|midnight|moon|stars|dark|neon',
  dawn: 'dawn|sunrise|morning',
  dusk: 'dusk|sunset|evening|golden|autumn',
  fog: 'fog|mist|storm|rain|snow|winter',
  day: 'day|noon|summer|bright|sunny',
} satisfies Record<keyof typeof HOURS, string>;

/**
 * Like HOUR_WORDS, tried from top to bottom: a boat in the city gives city. Neon is in both
 * tables, so it can choose night and the city at once.
 */
const PLACE_WORDS = {
  city: 'city|street|skyline|town|tower|building|market|neon',
  water:
    'sea|ocean|harbo|lake|river|boat|ship|sail|wave|beach|coast|water|island|whale|pier|lighthouse',
  desert: 'desert|dune|sand|camel|mars',
  forest: 'forest|wood|tree|jungle|fox|deer|bear|garden|park',
  mountains: 'mountain|hill|valley|alp|peak',
};

/**
 * The scene's size and content. All lengths are hundredths of the shorter side, so that a picture
 * looks the same in any size.
 */
interface View extends Size {
  horizon: number;
  hour: Hour;
  sun: { x: number; y: number };
  random: Random;
}

/**
 * Draws a landscape as SVG. Words of the prompt choose the place and the time of day, and the seed
 * decides everything else.
 */
export function paintScene({ width, height }: Size, prompt: string, seed: string) {
  const random = createRandom(seed);
  // A picture of 1360 by 768 has a unit of 7.68 and so a view of about 177 by 100.
  const unit = Math.min(width, height) / 100;
  // A random hour or place costs a draw only when no word matches, so a matching word also shifts
  // the draws after it. Fog is left out of the random choice and comes only from a word.
  const hour = HOURS[findWord(HOUR_WORDS, prompt) ?? random.pick(['dawn', 'day', 'dusk', 'night'])];
  const place = findWord(PLACE_WORDS, prompt) ?? random.pick(['mountains', 'water', 'desert']);
  const view: View = {
    width: width / unit,
    height: height / unit,
    hour,
    random,
    horizon: (height / unit) * random.between(0.5, 0.6),
    sun: { x: 0, y: 0 },
  };
  // The sun needs the finished horizon, so it gets its place after the view is made. A factor of
  // at most 0.8 keeps its centre above the horizon.
  view.sun.x = view.width * random.between(0.2, 0.8);
  view.sun.y = view.horizon * random.between(0.35, 0.8);
  return `<g transform="scale(${unit})">
    ${paintSky(view)}${PLACES[place](view)}${/lantern/i.test(prompt) ? paintLanterns(view) : ''}
  </g>`;
}

const PLACES: Record<keyof typeof PLACE_WORDS, (view: View) => string> = {
  mountains: (view) => paintRidges(view, { count: 5, rise: 30, isSharp: true }),
  forest: (view) => paintRidges(view, { count: 5, rise: 16, hasTrees: true }),
  desert: (view) => paintRidges(view, { count: 4, rise: 13 }),
  city: (view) => paintCity(view) + paintWater(view, view.horizon + 16),
  // The ridges are filled down to the lower edge of the picture, so the water has to come after
  // them to make a shore, and the boats after the water.
  water: (view) =>
    paintRidges(view, { count: 2, rise: 15, isSharp: true, foot: view.horizon }) +
    paintWater(view, view.horizon) +
    paintBoats(view),
};

function paintSky({ width, height, horizon, hour, sun, random }: View) {
  const [top, middle, low] = hour.sky;
  const stars = Array.from({ length: hour === HOURS.night ? 140 : 0 }, () => {
    const [x, y] = [random.between(0, width), random.between(0, 1) ** 1.6 * horizon];
    return circle(x, y, random.between(0.08, 0.28), '#fff', random.between(0.3, 1));
  });
  const clouds = Array.from({ length: 26 }, () => {
    // Here height is a share of the way down to the horizon. Clouds shrink as they near it: the
    // width factor falls from 1.05 at 0.25 to 0.33 at 0.97.
    const height = random.between(0.25, 0.97);
    const wide = random.between(5, 26) * (1.3 - height);
    return `<ellipse cx="${random.between(0, width)}" cy="${horizon * height}" rx="${wide}"
      ry="${wide * random.between(0.02, 0.06)}" fill="${mix(low, hour.light, 0.5)}" fill-opacity="${random.between(0.05, 0.3)}"/>`;
  });
  const size = random.between(3, 6);
  return `<defs>
      <linearGradient id="sky" gradientUnits="userSpaceOnUse" x2="0" y2="${horizon}">
        <stop stop-color="${top}"/><stop offset=".6" stop-color="${middle}"/>
        <stop offset="1" stop-color="${low}"/></linearGradient>
      <radialGradient id="glow"><stop stop-color="${hour.light}" stop-opacity=".7"/>
        <stop offset=".35" stop-color="${hour.light}" stop-opacity=".22"/>
        <stop offset="1" stop-color="${hour.light}" stop-opacity="0"/></radialGradient>
    </defs>
    <rect width="${width}" height="${height}" fill="url(#sky)"/>${stars.join('')}
    ${circle(sun.x, sun.y, size * 8, 'url(#glow)')}${circle(sun.x, sun.y, size, hour.light)}
    ${clouds.join('')}`;
}

interface Ridges {
  count: number;
  rise: number;
  isSharp?: boolean;
  hasTrees?: boolean;
  /** The line on which the nearest ridge stands; normally the lower edge. */
  foot?: number;
}

/** Draws rows of hills. Distant ones fade into the sky, and each fades towards its foot. */
function paintRidges(view: View, { count, rise, isSharp, hasTrees, foot }: Ridges) {
  const { width, height, horizon, hour, random } = view;
  const ridges = Array.from({ length: count }, (_, index) => {
    const nearness = (index + 1) / count;
    // The power widens the gaps towards the viewer. With the horizon at 55 and a height of 100,
    // five ridges stand at about 55, 60.6, 68.7, 78.2 and 88.7.
    const base = foot ?? horizon + (height - horizon) * (index / count) ** 1.3;
    // Near ridges stay round even when isSharp is set: of five, the three farthest are sharp,
    // since 4/5 is no longer below 0.8.
    const outline = createOutline(random, isSharp && nearness < 0.8);
    const points: string[] = [];
    const put = (x: number, up: number) => {
      // On a common foot, a far ridge has to rise above the near one to be seen: with two ridges
      // the factors are 0.95 and 0.6.
      const y = base - outline(x / 100) * rise * (foot ? 1.3 - nearness * 0.7 : 1) - up;
      points.push(`${x.toFixed(2)},${y.toFixed(2)}`);
    };
    // Each step sets a point on the ground and another half a step on, raised by the tree, which
    // gives a row of spikes. Without trees, both lie on the outline. Starting and ending outside
    // the picture hides the polygon's sides.
    for (let x = -5; x < width + 5; ) {
      const tree = hasTrees ? (2 + nearness * 11) * random.between(0.4, 1) : 0;
      const step = hasTrees ? tree * random.between(0.25, 0.5) : 0.8;
      put(x, 0);
      put(x + step / 2, tree);
      x += step;
    }
    const colour = mix(hour.sky[2], hour.near, 0.2 + 0.8 * nearness ** 0.9);
    const haze = mix(colour, hour.sky[2], foot ? 0.35 : 0.5 * (1 - nearness) + 0.08);
    // The index alone makes the id unique, so a place can call paintRidges only once.
    const id = `ridge${index}`;
    return `<linearGradient id="${id}" gradientUnits="userSpaceOnUse" y1="${base - rise}" x2="0"
        y2="${base + (foot ? 0 : 14)}"><stop stop-color="${colour}"/><stop offset="1" stop-color="${haze}"/></linearGradient>
      <polygon fill="url(#${id})" points="-5,${height} ${points.join(' ')} ${width + 5},${height}"/>`;
  });
  return ridges.join('');
}

/** A function for the height of the land, from 0 to 1, at each position. */
function createOutline(random: Random, isSharp = false) {
  // Height falls with frequency, and much faster for round hills: the wave of 37 counts about 0.03
  // when sharp but 0.002 otherwise. The draws happen here once, so the returned function gives the
  // same height for the same x.
  const waves = [1, 2.1, 4.3, 8.9, 18, 37].map((frequency) => ({
    frequency: frequency * random.between(0.8, 1.3),
    shift: random.between(0, 9),
    height: 1 / frequency ** (isSharp ? 0.95 : 1.7),
  }));
  const highest = waves.reduce((sum, { height }) => sum + height, 0);
  return (x: number) =>
    waves.reduce((sum, { frequency, shift, height }) => {
      const turn = x * frequency * 2 + shift;
      const wave = isSharp ? 1 - Math.abs(Math.sin(turn)) : 0.5 + 0.5 * Math.sin(turn);
      return sum + wave * height;
    }, 0) / highest;
}

function paintCity({ width, horizon, hour, random }: View) {
  const rows = [0.35, 0.62, 0.9].map((nearness, row) => {
    const colour = mix(hour.sky[2], hour.near, nearness);
    const houses: string[] = [];
    for (let x = -2; x < width; ) {
      const wide = random.between(4, 10);
      // The back row is 8 to 46 high, the next 12 to 38 and the front 16 to 30, so houses at the
      // back can tower over the front.
      const high = random.between(8, 46 - row * 12) + row * 4;
      const top = horizon + 16 - high;
      houses.push(box(x, top, wide + 0.2, high, colour));
      // Row 0 is falsy, so the farthest houses get no windows.
      for (let y = top + 1.5; row && y < horizon + 14; y += 2) {
        for (let left = x + 1; left < x + wide - 1.2; left += 1.6) {
          if (random.between(0, 1) > 0.62) {
            houses.push(box(left, y, 0.8, 1, '#ffd58a', random.between(0.35, 0.95)));
          }
        }
      }
      x += wide;
    }
    return houses.join('');
  });
  return rows.join('');
}

/** Water in the darkened colours of the sky, with reflected light below the sun. */
function paintWater({ width, height, hour, sun, random }: View, top: number) {
  const glitter = Array.from({ length: 90 }, () => {
    const depth = random.between(0, 1) ** 1.5;
    const long = random.between(1, 5 + depth * 12);
    const x = sun.x + random.between(-1, 1) * (3 + depth * 16) - long / 2;
    const y = top + 0.6 + depth * (height - top);
    const strength = random.between(0.12, 0.6) * (1 - depth * 0.6);
    return box(x, y, long, 0.18 + depth * 0.5, hour.light, strength);
  });
  // The sky's colours are used upside down, as in a mirror: the horizon's at the top and the
  // highest sky's at the bottom.
  return `<linearGradient id="water" x2="0" y2="1">
      <stop stop-color="${mix(hour.sky[2], hour.near, 0.25)}"/>
      <stop offset=".4" stop-color="${mix(hour.sky[1], hour.near, 0.45)}"/>
      <stop offset="1" stop-color="${mix(hour.sky[0], hour.near, 0.6)}"/></linearGradient>
    ${box(0, top, width, height - top, 'url(#water)')}${glitter.join('')}`;
}

function paintBoats({ width, height, horizon, hour, random }: View) {
  const boats = Array.from({ length: 1 + Math.floor(random.between(0, 3)) }, (_, index) => {
    const nearness = (index + 1) / 4;
    const x = width * random.between(0.1, 0.9);
    const y = horizon + nearness * (height - horizon) * 0.5;
    const size = 2 + nearness * 9;
    const colour = mix(hour.near, hour.sky[1], 0.15);
    return `<g transform="translate(${x} ${y}) scale(${size / 10})">
      <ellipse cy="1.6" rx="9" ry="1" fill="${hour.near}" fill-opacity=".35"/>
      <path d="M-7 0H7L5 2H-5Z" fill="${colour}"/>
      <path d="M0-14V-1H-5Q-1-6 0-14M.7-12V-1H5Q3-7 .7-12" fill="${mix(hour.light, hour.near, 0.25)}"/></g>`;
  });
  return boats.join('');
}

function paintLanterns({ width, height, random }: View) {
  const lanterns = Array.from({ length: 34 }, () => {
    const nearness = random.between(0, 1) ** 2.2;
    const size = 0.5 + nearness * 2.6;
    const [x, y] = [random.between(0, width), random.between(0.08, 0.78) * height];
    return `${circle(x, y, size * 4.5, 'url(#lantern)')}
      <rect x="${x - size * 0.8}" y="${y - size}" width="${size * 1.6}" height="${size * 2}" rx="${size * 0.5}" fill="#ffc873"/>
      <rect x="${x - size * 0.5}" y="${y + size * 0.2}" width="${size}" height="${size * 0.7}" rx="${size * 0.3}" fill="#fff0c9"/>`;
  });
  // Without gradientUnits a gradient fits the shape it fills, so this one serves each lantern's
  // glow.
  return `<radialGradient id="lantern"><stop stop-color="#ffb65c" stop-opacity=".55"/>
      <stop offset="1" stop-color="#ff8a3c" stop-opacity="0"/></radialGradient>${lanterns.join('')}`;
}

const circle = (x: number, y: number, radius: number, fill: string, opacity = 1) =>
  `<circle cx="${x.toFixed(2)}" cy="${y.toFixed(2)}" r="${radius.toFixed(2)}" fill="${fill}" fill-opacity="${opacity.toFixed(2)}"/>`;

const box = (x: number, y: number, width: number, height: number, fill: string, opacity = 1) =>
  `<rect x="${x.toFixed(2)}" y="${y.toFixed(2)}" width="${width.toFixed(2)}" height="${height.toFixed(2)}" fill="${fill}" fill-opacity="${opacity.toFixed(2)}"/>`;

/**
 * Share 0 gives one and 1 gives other; black and white at 0.5 give #808080. Without the padding, a
 * channel below 16 would lose its zero and shorten the colour.
 */
function mix(one: string, other: string, share: number) {
  const parts = [1, 3, 5].map((at) => {
    const [from = 0, to = 0] = [one, other].map((colour) =>
      Number.parseInt(colour.slice(at, at + 2), 16),
    );
    return Math.round(from + (to - from) * share)
      .toString(16)
      .padStart(2, '0');
  });
  return `#${parts.join('')}`;
}

/**
 * The order of the keys decides: a rainy day gives fog, as that entry stands before day. The word
 * boundary is only in front, so rain also finds rainy. Returns undefined when nothing matches.
 */
const findWord = <Name extends string>(words: Record<Name, string>, prompt: string) =>
  (Object.keys(words) as Name[]).find((name) =>
    new RegExp(`\\b(?:${words[name]})`, 'i').test(prompt),
  );
