import { execFileSync } from 'node:child_process';

/** The running child processes of a process. */
export const childrenOf = (pid: number | undefined) =>
  execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line))
    .filter((match) => match?.[2] === String(pid))
    .map((match) => ({ pid: Number(match?.[1]), command: match?.[3] ?? '' }));
