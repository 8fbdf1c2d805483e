import { answerMessages } from '../../server/ipc/message-process.ts';

/** The process that answers the page, but asking for its clips more often. */
const [libraryDir = '', userDataFolder = ''] = process.argv.slice(2);
answerMessages(libraryDir, userDataFolder, { videoPollIntervalMs: 100 });
