/*
 * Starts answering messages for the two folders named in the process arguments.
 */
import { answerMessages } from './message-process.ts';

const [libraryDir = '', userDataFolder = ''] = process.argv.slice(2);
answerMessages(libraryDir, userDataFolder);
