import type { FocusEvent } from 'react';

/**
 * The browser's player keeps all keys to itself once it was pressed. With this as its `onFocus`, they are given
 * back at once. While it fills the screen, and after Tab has led into it, it has them.
 */
export const givingKeysBack =
  (giveBack: (player: HTMLMediaElement) => void) =>
  ({ currentTarget: player }: FocusEvent<HTMLMediaElement>) => {
    if (document.fullscreenElement || !player.matches(':active')) return;
    giveBack(player);
    player.onfullscreenchange = () => {
      if (document.fullscreenElement) player.focus();
      else giveBack(player);
    };
  };
