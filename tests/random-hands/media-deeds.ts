/*
 * Plays, leafs through, trims and views media on the canvas with real presses and pauses. A method
 * first checks that its card and controls can be reached, and gives undefined if not. Much of what
 * happens here, such as how far a player went or what a trim keeps, isn't part of expected, so act
 * reads the page again and throws if it differs. The order of steps matters: controls appear only
 * once a card is selected or its editor is open, and two presses in quick succession would count
 * as a double click.
 */
import { aimAtCanvas, aimAtCard, type Deeds, isAllInSight, isOfType } from './aim.ts';
import { drag } from './drag.ts';
import { findPlace, isReachedAt, see, seePlayer } from './seen.ts';

/** Longer than a double click. */
const PAUSE_MS = 400;
/** Longer than the pointer has to rest on a sound that is to play. */
const RESTING_MS = 700;
/** However busy the computer is. */
const LOADING_MS = 20_000;

/** Takes, clips, sounds, the viewer, and the parts that are kept of a recording. */
export const mediaDeeds: Deeds = {
  async leaf(moment) {
    const { page, before, random } = moment;
    // Only a card that shows a counter has takes to leaf through.
    const aim = await aimAtCard(moment, 0, ({ says }) => says.counter !== undefined);
    // A notice may lie over the arrows.
    const isFree = !(await page.getByTestId('alert').isVisible());
    if (!aim || !isFree || !isAllInSight(before, aim.id)) return undefined;
    const { id, spot, told } = aim;
    const way = random.pick(['next', 'previous'] as const);
    // A counter such as "2 / 5" becomes 2 and 5, as Number ignores the spaces around the digits.
    const [now = 1, count = 1] = before.cards[id]!.says.counter!.split('/').map(Number);
    // Counts from zero for the remainder and goes round at both ends. Of 5 takes, the one after 5
    // is (4 + 1 + 5) % 5 + 1 = 1, and the one before 1 is (0 - 1 + 5) % 5 + 1 = 5. Adding count
    // keeps the remainder from being negative.
    const next = ((now - 1 + (way === 'next' ? 1 : -1) + count) % count) + 1;
    return {
      told: `presses ${told} and leafs to its ${way} take`,
      expected: { selected: [id], says: { [id]: { counter: `${next} / ${count}` } } },
      async act() {
        await page.mouse.click(spot.x, spot.y);
        // The arrows appear on the selected card.
        await page.waitForTimeout(PAUSE_MS);
        // Looked up here and not before the deed is returned, since there is no arrow to find
        // until the card is selected.
        const arrow = await findPlace(page, id, `node-result-${way}`);
        if (!arrow) throw new Error('its arrows are out of reach');
        await page.mouse.click(arrow.x, arrow.y);
      },
    };
  },

  async play(moment) {
    const { page, before, random } = moment;
    const aim = await aimAtCard(moment, 0, isOfType(random.pick(['Video', 'Audio'])));
    if (!aim || !isAllInSight(before, aim.id)) return undefined;
    const { id, spot, told } = aim;
    const way = random.pick(['its button', 'a press on it', 'Space'] as const);
    const share = random.between(0.2, 0.8);
    const isLeftOn = random.chance(0.5);
    return {
      told: `selects ${told}, plays it by ${way}, goes to ${Math.round(share * 100)} %${isLeftOn ? '' : ' and stops it'}`,
      expected: { selected: [id] },
      async act() {
        await page.mouse.click(spot.x, spot.y);
        await page.waitForTimeout(PAUSE_MS);
        const player = await seePlayer(page, id);
        // A player that is missing, too narrow or covered is no failure: the card stays selected,
        // as expected, and nothing is played.
        if (!player?.isFree) return;
        const { button, line, picture, isPlaying } = player;
        // A sound has no picture to press, and a clip's may be covered. The button stands in for
        // both.
        const pressed = (way === 'a press on it' && picture) || button;
        // Presses once and then reads the player again, so a press that did nothing or came at the
        // wrong moment shows up at once. The pause also keeps two toggles from becoming a double
        // click.
        const toggle = async (isToPlay: boolean) => {
          if (way === 'Space') await page.keyboard.press('Space');
          else await page.mouse.click(pressed.x, pressed.y);
          await page.waitForTimeout(PAUSE_MS);
          const now = await seePlayer(page, id);
          if (now?.isPlaying !== isToPlay) throw new Error(`it ${isToPlay ? 'rests' : 'plays'}`);
        };
        // A press on the play mark has started it.
        if (isPlaying) await toggle(false);
        // Goes to the share along the line: from 100 to 500 with a share of 0.25, the press lands
        // at 200.
        await page.mouse.click(line.left + (line.right - line.left) * share, line.y);
        // Read while the player rests, so that time running on can't blur the result. A share of
        // 0.5 passes from 0.45 to 0.55.
        const { heard } = (await seePlayer(page, id))!;
        if (Math.abs(heard - share) > 0.05)
          throw new Error(`it went to ${Math.round(heard * 100)} %`);
        await toggle(true);
        // If it is left on, the player is still running when later deeds begin.
        if (!isLeftOn) await toggle(false);
      },
    };
  },

  async listen(moment) {
    const { page, before } = moment;
    const aim = await aimAtCard(moment, 0, isOfType('Audio'));
    const away = aim && (await aimAtCanvas(moment));
    // Put together before aim is checked. Without a card it names none, but then it isn't used
    // either.
    const wave = `[data-node-id="${aim?.id}"] [aria-label="Audio waveform"]`;
    // A sound that is selected or plays already couldn't show that resting the pointer started it.
    if (!away || before.cards[aim.id]?.isSelected || before.playing.includes(aim.id))
      return undefined;
    // The spot has to lie on the waveform itself, not elsewhere on the card.
    if (!(await isReachedAt(page, wave, aim.spot))) return undefined;
    return {
      told: `rests the pointer on ${aim.told}, then on ${away.x}, ${away.y}`,
      expected: {},
      async act() {
        // Starts from the empty canvas, so that the pointer really enters the card, in steps as a
        // hand would.
        await page.mouse.move(away.x, away.y);
        await page.mouse.move(aim.spot.x, aim.spot.y, { steps: 3 });
        await page.waitForTimeout(RESTING_MS);
        const { playing } = await see(page);
        // The list turns into its ids joined by commas, so this holds only if the sound is the
        // single one playing.
        if (`${playing}` !== aim.id) throw new Error(`${playing.join() || 'nothing'} plays`);
        await page.mouse.move(away.x, away.y, { steps: 3 });
      },
    };
  },

  async trim(moment) {
    const { page, before, random } = moment;
    const trims = Object.keys(before.cards).filter((id) => before.cards[id]?.type.endsWith('Trim'));
    const id = random.pick(trims);
    const edit = id && isAllInSight(before, id) && (await findPlace(page, id, 'trim-edit'));
    const card = page.locator(`[data-node-id="${id}"]`);
    // A trim whose button is disabled can't be opened now.
    if (!edit || (await card.getByTestId('trim-edit').isDisabled())) return undefined;
    const share = random.between(0.4, 0.9);
    // The canvas alone can't cut.
    const isCut = random.chance(0.5) && (await page.getByTestId('toolbar-history').isVisible());
    const way = isCut ? 'cuts' : 'leaves';
    return {
      told: `presses Edit on ${id}, keeps the first ${Math.round(share * 100)} % and ${way} it`,
      expected: { selected: [id], mayViewMove: true },
      async act() {
        await page.mouse.click(edit.x, edit.y);
        const end = card.getByTestId('trim-end');
        // The grip may be there before it can be used, so this waits for it to be enabled and not
        // merely visible.
        await end.and(page.locator('[aria-disabled="false"]')).waitFor({ timeout: LOADING_MS });
        await see(page);
        // Measured only now, as the strip belongs to the opened editor and the view may have moved
        // to make it fit.
        const { x, width, y, height } = (await card.getByTestId('trim-strip').boundingBox())!;
        const grip = (await end.boundingBox())!;
        const from = { x: grip.x + grip.width / 2, y: y + height / 2 };
        // Only the end is dragged, so the start stays. On a strip from 100 that is 400 wide, a
        // share of 0.5 ends at 300.
        await drag(moment, from, { x: x + width * share, y: from.y });
        const [now, whole] = await Promise.all(
          ['aria-valuenow', 'aria-valuemax'].map(async (name) =>
            Number(await end.getAttribute(name)),
          ),
        );
        // The grip's own value over its greatest one: 6 of 10 is 0.6, and that may be off from the
        // share by 0.05.
        const kept = now! / whole!;
        if (Math.abs(kept - share) > 0.05) throw new Error(`it keeps ${Math.round(kept * 100)} %`);
        // While the editor is open, the button that opened it makes the cut. Escape closes it
        // without one.
        if (isCut) await card.getByTestId('trim-edit').click({ timeout: 5000 });
        else await page.keyboard.press('Escape');
        // The grip goes when the editor closes, and the wait is long because cutting may take a
        // while.
        await end.waitFor({ state: 'detached', timeout: LOADING_MS });
      },
    };
  },

  async view(moment) {
    const aim = await aimAtCard(moment);
    const { page, before } = moment;
    // The canvas alone has no viewer.
    const hasViewer = await page.getByTestId('toolbar-history').isVisible();
    if (!hasViewer || !aim?.spot.on.match(/img|clip|video/)) return undefined;
    const { id, spot, told } = aim;
    // A button may appear under the pointer, and the pictures that a card is made from belong to other cards.
    await page.waitForTimeout(PAUSE_MS);
    if (await isReachedAt(page, 'button, [data-input-id]', spot)) return undefined;
    // Zoomed out, the + of the card appears at its edges, and the second press meets that.
    const { left, right } = before.cards[id]!.box;
    // Measured in screen pixels at the left and right edges: on a card from 100, a spot at 115 is
    // too near.
    if (Math.min(spot.x - left, right - spot.x) < 20) return undefined;
    // Until it is cut, a trim shows the clip of another card.
    if (!isAllInSight(before, id) || before.cards[id]?.type.endsWith('Trim')) return undefined;
    return {
      told: `double-clicks ${told} and closes the viewer`,
      expected: { selected: [id] },
      async act() {
        await page.mouse.dblclick(spot.x, spot.y);
        // Escape has to wait for the viewer, or it would reach the canvas instead.
        await page.getByTestId('media-viewer').waitFor({ timeout: 5000 });
        await page.keyboard.press('Escape');
        await page.getByTestId('media-viewer').waitFor({ state: 'detached', timeout: 5000 });
      },
    };
  },
};
