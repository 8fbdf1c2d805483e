import { answerMessages } from '../../server/ipc/message-process.ts';

/** Runs the process that answers the page, with shorter pauses between status requests for clips. */
const [libraryDir = '', userDataFolder = ''] = process.argv.slice(2);
answerMessages(libraryDir, userDataFolder, { videoPollIntervalMs: 100 });
