/*
 * Decodes the HEIC file whose path came as worker data and transfers its pixels without copying.
 */
import { readFileSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import decode from 'heic-decode';

const { width, height, data } = await decode({ buffer: readFileSync(workerData) });
parentPort?.postMessage({ width, height, data }, [data.buffer as ArrayBuffer]);
