/*
 * Measures in the page of the real application how soon a film of more than 1 GB shows its first
 * picture and how long jumps within it take, with the memory of the application's process before
 * and after. The film is made in the profile's library while the application already runs, but
 * before the first memory figure, so making it does not count.
 */
import { execFileSync } from 'node:child_process';
import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { type Application, createProfile, startApplication } from '../kit/application.ts';
import { describeTimes, megabytes, milliseconds, print } from './report.ts';

const GIGABYTE = 1024 ** 3;

/** Jumps through a film of the library as its card does, in the window of the real application. */
export async function benchVideo() {
  const profile = await createProfile();
  let application: Application | undefined;
  try {
    application = await startApplication(profile);
    const { window, process } = application;
    drawFilm(join(profile.libraryDir, 'videos'));
    const before = memoryOf(process.pid);
    // The first number is the loading, the other forty are the jumps. These go to 37 %, 74 %, 11
    // %, 48 % of the film and so on, so that neighbouring jumps land far apart.
    const [first = 0, ...jumps] = await window.evaluate<number[]>(`(${jumpThrough})()`);
    print('first picture of a 1 GB film', milliseconds(first));
    print('jumping to another place in it', describeTimes(jumps));
    const after = memoryOf(process.pid);
    print('  memory of the shell before and after', `${megabytes(before)}, ${megabytes(after)}`);
  } finally {
    await application?.stop();
    await profile.remove();
  }
}

/** About nine minutes at 16 Mbit/s: noise fills whatever it is given. */
function drawFilm(videosDir: string) {
  const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-loglevel', 'error', ...args]);
  const part = join(videosDir, 'part.mp4');
  const noise = 'color=gray:size=1280x720:rate=30:duration=4,noise=alls=100:allf=t';
  const rate = ['-b:v', '16M', '-maxrate', '16M', '-bufsize', '16M', '-g', '30'];
  const format = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p'];
  ffmpeg('-f', 'lavfi', '-i', noise, ...format, ...rate, part);
  // The number for -stream_loop counts the repeats after the first pass, so the film gets one part
  // more than this. A part of 8,000,000 bytes, which is 4 seconds at 16 Mbit/s, gives 134.2,
  // rounded up to 135: 136 parts, or 544 seconds. Only the short part is encoded; the long film
  // just copies its stream.
  const repeats = Math.ceil(GIGABYTE / statSync(part).size);
  ffmpeg('-stream_loop', `${repeats}`, '-i', part, '-c', 'copy', join(videosDir, 'film.mp4'));
  rmSync(part);
}

/** Runs in the page. */
const jumpThrough = `async () => {
  const film = document.createElement('video');
  const happened = (event) =>
    new Promise((done, fail) => {
      film.addEventListener(event, done, { once: true });
      film.addEventListener('error', () => fail(new Error(film.error.message)), { once: true });
    });
  const timed = async (event, act) => {
    const start = performance.now();
    const end = happened(event);
    act();
    await end;
    return performance.now() - start;
  };
  film.muted = true;
  document.body.append(film);
  const times = [
    await timed('loadeddata', () => {
      film.src = 'app://library/videos/film.mp4';
    }),
  ];
  for (let jump = 1; jump <= 40; jump += 1) {
    const seek = () => {
      film.currentTime = film.duration * ((jump * 0.37) % 1);
    };
    times.push(await timed('seeked', seek));
  }
  film.remove();
  return times;
}`;

/**
 * "rss=" leaves out the heading, so the output is a bare number of kilobytes. Number ignores the
 * spaces around it.
 */
const memoryOf = (pid?: number) =>
  Number(execFileSync('ps', ['-o', 'rss=', '-p', `${pid}`], { encoding: 'utf8' })) * 1024;
