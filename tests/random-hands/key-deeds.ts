/*
 * Draws up deeds done with the keyboard: typing into cards and fields, and pressing keys or
 * buttons on a card. A method first looks at the moment for something it can aim at and gives
 * undefined if there is no occasion. Otherwise it returns a deed whose told describes it, whose
 * act alone clicks and types, and whose expected says what the canvas should show. Where the
 * result depends on where the cursor lands, expected is a function of the state afterwards instead
 * of a fixed object.
 */
import { ARROWS, stepOf } from '../../src/ui/arrow-keys.ts';
import { aimAtCard, type Deeds, isAllInSight, isOfType } from './aim.ts';
import { findPlace, type Seen, selectedIn } from './seen.ts';

/**
 * Playwright waits this many milliseconds between the keys, so the page gets them one by one.
 */
const TYPING = { delay: 30 };
const WORD = 'Fog';
/**
 * An unknown id and a card without a text field both read as an empty text, so the comparison in
 * write needs no checks of its own.
 */
const textOf = ({ cards }: Seen, id: string) => cards[id]?.says.text ?? '';

/** Typing, and the keys that act on the card that was pressed last. */
export const keyDeeds: Deeds = {
  async write(moment) {
    const aim = await aimAtCard(moment, 0, isOfType('Text'));
    if (!aim || !isAllInSight(moment.before, aim.id)) return undefined;
    const { id, spot, told } = aim;
    const { page, before } = moment;
    return {
      told: `presses ${told} and types ${WORD}`,
      // The press may put the cursor anywhere in the text, so the place of the word can't be
      // foretold. Taking the word out again has to give the old text: "ab" that became "aFogb"
      // passes, and the text found is then itself what is expected. Otherwise "… Fog" is expected
      // in its place.
      async expected(after) {
        const text = textOf(after, id);
        const isWritten = text.replace(WORD, '') === textOf(before, id);
        return { selected: [id], says: { [id]: { text: isWritten ? text : `… ${WORD}` } } };
      },
      async act() {
        await page.mouse.click(spot.x, spot.y);
        await page.keyboard.type(WORD, TYPING);
      },
    };
  },

  async rename(moment) {
    const { page, before, random } = moment;
    const id = random.pick(Object.keys(before.cards));
    // The checks run from cheap to costly, and a missing id, a card partly out of sight or a title
    // out of reach all end as no place.
    const place = id && isAllInSight(before, id) && (await findPlace(page, id, 'node-title'));
    if (!place) return undefined;
    const name = `Name ${Math.round(random.between(10, 99))}`;
    return {
      told: `double-clicks the name of ${id} and types ${name}`,
      expected: { selected: [id], says: { [id]: { name } } },
      async act() {
        // The name expected is the typed one alone, with nothing left of the old, so the double
        // click has to leave the old name marked for the typing to replace it.
        await page.mouse.dblclick(place.x, place.y);
        await page.keyboard.type(name, TYPING);
        await page.keyboard.press('Enter');
      },
    };
  },

  async writePrompt(moment) {
    const { page, before } = moment;
    // Takes the first selected card alone. With nothing selected, id is undefined and the deed is
    // dropped.
    const [id] = selectedIn(before);
    const place = id && (await findPlace(page, id, 'node-prompt-input'));
    if (!place) return undefined;
    return {
      told: `presses the prompt of ${id} and types ${WORD}`,
      async expected(after) {
        // The same test as in write, here on the prompt, as the press can put the cursor in the
        // middle of it too.
        const isWritten = after.prompt?.replace(WORD, '') === before.prompt;
        return { selected: [id], prompt: isWritten ? after.prompt : `… ${WORD}` };
      },
      async act() {
        await page.mouse.click(place.x, place.y);
        await page.keyboard.type(WORD, TYPING);
      },
    };
  },

  async writeBeside({ page }) {
    const field = page.getByTestId('new-agent-prompt-input');
    if (!(await field.isVisible())) return undefined;
    return {
      told: `types ${WORD} into the field of the assistant and marks it`,
      expected: {},
      async act() {
        await field.click({ timeout: 5000 });
        await page.keyboard.type(WORD, TYPING);
        // Leaves the typed text marked, so deeds that follow meet a page with a marked text
        // outside the canvas.
        await page.keyboard.press('Control+a');
      },
    };
  },

  async pressKeys(moment) {
    const { page, before, random } = moment;
    const isByName = random.chance(0.4);
    const aim = await aimAtCard(moment);
    if (!aim || !isAllInSight(before, aim.id)) return undefined;
    const { id } = aim;
    // False if the name isn't wanted, undefined if it can't be reached. Either way the press falls
    // back to the spot that was aimed at.
    const name = isByName && (await findPlace(page, id, 'node-title'));
    const spot = name || aim.spot;
    const told = `presses ${name ? `the name of ${id}` : aim.told}`;
    const isText = before.cards[id]?.type === 'Text';
    // Backspace is drawn only for cards that aren't Text. Delete is in the list for both, and is
    // expected to remove the card.
    const key = random.pick([
      'ArrowRight',
      'ArrowDown',
      'Control+c',
      'Delete',
      ...(isText ? [] : ['Backspace']),
    ]);
    const press = () => page.mouse.click(spot.x, spot.y);
    // Copying is handled apart from the other keys because it adds a card. The new one is expected
    // where the pointer still rests after the press.
    if (key === 'Control+c') {
      return {
        told: `${told}, Ctrl+C and Ctrl+V`,
        expected: { added: spot, mayViewMove: true },
        async act() {
          await press();
          await page.keyboard.press('Control+c');
          await page.keyboard.press('Control+v');
          // Gives the paste some time to take effect before the act counts as done.
          await page.waitForTimeout(200);
        },
      };
    }
    // Undefined for Delete and Backspace, and that is how expected tells a move from a removal.
    const arrow = ARROWS[key];
    // Turns the step from screen pixels into the units of the canvas: at a zoom of 0.5, a step of
    // 10 pixels would be 20 units.
    const step = stepOf({ shiftKey: false }) / before.view.zoom;
    return {
      told: `${told} and ${key}`,
      expected: arrow
        ? {
            selected: [id],
            moved: { ids: [id], x: arrow.x * step, y: arrow.y * step },
            mayViewMove: true,
          }
        : { selected: [], gone: [id] },
      async act() {
        await press();
        await page.keyboard.press(key);
      },
    };
  },

  async pressButton({ page, before, random }) {
    const id = random.pick(Object.keys(before.cards));
    // The part is drawn without regard to the card, so a card that lacks it gives no place and the
    // deed is dropped.
    const part = random.pick(['node-queue-button', 'generation-cancel', 'text-node-expand']);
    const place = id && (await findPlace(page, id, part));
    if (!place) return undefined;
    return {
      told: `presses the ${part} of ${id}`,
      // Without a prompt, the cursor goes into its field.
      expected: { selected: [id], mayViewMove: true },
      act: () => page.mouse.click(place.x, place.y),
    };
  },

  async chooseInMenu(moment) {
    const { page, random, before } = moment;
    const aim = await aimAtCard(moment);
    if (!aim || !isAllInSight(before, aim.id)) return undefined;
    const { id, spot, told } = aim;
    const selected = selectedIn(before);
    // What is expected below names one card alone, so the deed keeps away from larger selections
    // and from canvases with groups.
    if (selected.length > 1 || before.groups.length > 0) return undefined;
    const entry = random.pick(['duplicate', 'delete', 'escape']);
    // The copy lies 100 canvas units to the right and below, and boxes are in screen pixels: at a
    // zoom of 0.5, that makes 50 pixels.
    const offset = 100 * before.view.zoom;
    const { left, top } = before.cards[id]!.box;
    return {
      told: `right-clicks ${told} and chooses ${entry}`,
      expected: {
        duplicate: {
          added: { x: left + offset, y: top + offset },
          mayViewMove: true,
          mayStickOut: true,
        },
        delete: { selected: [], gone: [id] },
        escape: { selected: [id] },
      }[entry]!,
      async act() {
        await page.mouse.click(spot.x, spot.y, { button: 'right' });
        // Escape is no entry of the menu but closes it, so it has no test id to look for.
        if (entry === 'escape') await page.keyboard.press('Escape');
        else await page.getByTestId(`context-menu-item-${entry}`).click({ timeout: 5000 });
      },
    };
  },
};
