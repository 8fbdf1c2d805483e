import { spawn } from 'cross-spawn';

/** The program that cuts videos and takes frames out of them. */
export const ffmpegProgram = () => process.env.FFMPEG_PATH || 'ffmpeg';

/** Asked before each use: people install it while the application runs. */
export const isFFmpegAvailable = () =>
  new Promise<boolean>((answer) => {
    spawn(ffmpegProgram(), ['-version'], { stdio: 'ignore' })
      .once('error', () => answer(false))
      .once('exit', (code) => answer(code === 0));
  });
