/** Causes that are told only in words for operators, by the gateway or by the access to it. */
const CAUSES: [RegExp, string][] = [
  [
    /context ?(?:length|window)|\(413\)/i,
    'This is too long for the model. Start a new conversation, or shorten your text.',
  ],
  [
    /content ?policy|safety/i,
    'The safety rules of the model refused this. Change the prompt or references and try again.',
  ],
  [
    /^Managed (?:model )?credential/,
    'Your account has no access to the models at the moment. Wait a minute, or sign in again.',
  ],
  [/NotFoundError/, 'This model is not available at the moment. Choose another one and try again.'],
];

/** The sentence for such an error, if people can do something about its cause. */
export const explainGatewayError = (words: string) =>
  CAUSES.find(([cause]) => cause.test(words))?.[1];
