/*
 * Reads one document in a worker thread and posts its markdown.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { readDocument } from './read-document.ts';

parentPort?.postMessage(await readDocument(workerData.bytes, workerData.fileType));
