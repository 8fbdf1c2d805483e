/*
 * Sends `launch` as JSON through a socket and records in `answer` whether data came back (1) or
 * not (2); the first outcome stays.
 */
import { connect } from 'node:net';
import { workerData } from 'node:worker_threads';

const { address, launch, answer } = workerData;

function finish(outcome: 1 | 2) {
  Atomics.compareExchange(answer, 0, 0, outcome);
  Atomics.notify(answer, 0);
}

const socket = connect(address);
socket.on('connect', () => socket.end(JSON.stringify(launch)));
socket.on('data', () => finish(1));
socket.on('error', () => finish(2));
socket.on('close', () => finish(2));
