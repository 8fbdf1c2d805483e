import { anyObject } from './kinds.ts';

export const shellContracts = {
  'backend-address': anyObject,
};
