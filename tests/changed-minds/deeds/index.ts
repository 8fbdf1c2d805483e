/*
 * Collects the deeds of the neighbouring modules in one record, from which a story can be put
 * together by name. It adds no logic: how often a deed is done and whether it is possible now is
 * up to the deed itself.
 */
import { askAssistant, goOnByHand } from './assistant.ts';
import { addCard, addCardFrom, deleteCard, duplicate, leaf, selectCard } from './cards.ts';
import {
  chooseModel,
  chooseOption,
  chooseSelectionModel,
  improve,
  pressToggle,
  write,
} from './choices.ts';
import type { Deed } from './deed.ts';
import { detour } from './detours.ts';
import {
  cancel,
  cancelUpload,
  deliver,
  generate,
  generateSelection,
  generateSlowly,
  queue,
  runQueue,
  tryAgain,
} from './generating.ts';
import {
  connect,
  correctInput,
  disconnect,
  moveInput,
  nameInputs,
  useOtherwise,
  writeNote,
} from './inputs.ts';
import { placeAgain, placeRecipe } from './placing.ts';
import { changeKeys, loseCredit, reload, switchModels, takeBreak } from './surroundings.ts';
import { redo, regretDeletion, undo } from './undo.ts';

/**
 * The shorthand makes the imported name the key, so renaming a deed renames its key as well.
 * Detours pick from lists of their own: a new deed that can be undone also belongs into
 * `UNDOABLE`.
 */
export const deeds: Readonly<Record<string, Deed>> = {
  addCard,
  addCardFrom,
  selectCard,
  duplicate,
  deleteCard,
  leaf,
  chooseModel,
  chooseOption,
  chooseSelectionModel,
  pressToggle,
  write,
  improve,
  connect,
  disconnect,
  useOtherwise,
  moveInput,
  correctInput,
  nameInputs,
  placeAgain,
  placeRecipe,
  writeNote,
  changeKeys,
  switchModels,
  reload,
  loseCredit,
  takeBreak,
  undo,
  redo,
  regretDeletion,
  detour,
  generate,
  generateSlowly,
  deliver,
  cancel,
  cancelUpload,
  generateSelection,
  queue,
  runQueue,
  tryAgain,
  askAssistant,
  goOnByHand,
};
