import { LONGEST_READ } from './answer-words.ts';

const ID = String.raw`(?:[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|\d{6,}|X{6,})`;
const OWNERS = 'key|organi[sz]ation|project|team|account|user|consumer|customer|workspace|tenant';

/** The names that services give to keys and accounts, with the replacement that keeps the sentence readable. */
const ACCOUNT_NAMES: [RegExp, string][] = [
  // The page of an account, and the query of a link, which may name one.
  [new RegExp(String.raw`https?://([^\s/?]+)/[^\s?]*${ID}[^\s"'\`,).]*`, 'gi'), '$1'],
  [/(https?:\/\/[^\s?"'`]+)\?[^\s"'`]*/g, '$1'],
  [/(?<![\w/])projects\/[^\s/"'`]+(?=[\s"'`,.]|$)/g, 'this project'],
  [/(?<![\w/])projects\/[^\s/"'`]+(?:\/locations\/[^\s/"'`]+)?\/?/g, ''],
  [/\s?["'`(]*\b(?:api_key:|AIza|org-|proj_|user_(?=\w*\d))[\w*.-]+(?<!\.)["'`)]*/g, ''],
  [new RegExp(String.raw`\b((?:${OWNERS})s?)(?: id)?[\s:#=/"'\`(]*${ID}["'\`)]*`, 'gi'), '$1'],
];

/** A service's text without the names of keys, organisations, projects and teams. */
export const withoutAccountNames = (text: string) =>
  ACCOUNT_NAMES.reduce(
    (rest, [name, mark]) => rest.replace(name, mark),
    text.slice(0, LONGEST_READ),
  );
