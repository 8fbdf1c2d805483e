/*
 * Examines the places that keep what was made: history, assets, blueprints, the large view of a
 * picture and the projects. One canvas with a finished picture is prepared for them all. Most
 * entries are independent paths, but the blueprint that is renamed is the one saved by the entry
 * before it.
 */
import { beforeAll, describe } from 'vitest';
import { examinePlaces } from './kit/examine-places.ts';
import { examinedCanvas } from './kit/examined-canvas.ts';

const places = examinePlaces();
const { running, find, press, open, examine } = places;
const { openMenu, view, openCanvas, makePicture } = examinedCanvas(places);

beforeAll(async () => {
  await openCanvas();
  // The history entries need at least one item, and this picture provides it.
  await makePicture();
}, 120_000);

describe('nothing stops anybody among what was made', () => {
  examine({
    'the history': open('toolbar-history', 'history-item'),
    'a picture that may go': async () => {
      await open('toolbar-history', 'history-item')();
      // The pointer rests on the item before its delete button is used.
      await find('history-item').hover();
      await open('history-delete', 'history-delete-question')();
    },
    'the assets': open('toolbar-asset-library', 'asset-tab-style'),
    'a new asset': async () => {
      await openMenu('several');
      await open('context-menu-item-create-asset', 'create-asset-key')();
      await open('create-asset-category-button', 'create-asset-category-style')();
    },
    'a blueprint': async () => {
      await press('group-label');
      await openMenu('first');
      await press('context-menu-item-save-blueprint');
      // Waits for the alert that follows saving, so the list is not opened before the blueprint
      // can be in it.
      await find('alert').waitFor();
      await open('toolbar-blueprint', 'blueprint-use-button')();
    },
    'the name of a blueprint': open('toolbar-blueprint', 'blueprint-rename', 'blueprint-name'),
    'a picture over the whole window': async () => {
      await view('several');
      await find('media-viewer-next').waitFor();
    },
    'the projects': open('topbar-projects', 'project-row'),
    'the accounts of a project': async () => {
      await open('topbar-projects', 'project-row')();
      await find('project-row').hover();
      await press('project-move');
      await running.application.window.getByText('No accounts without access').waitFor();
    },
    'a project that may go': async () => {
      await open('topbar-projects', 'project-row')();
      await find('project-row').hover();
      await open('project-delete', 'project-delete-question')();
    },
    'an empty part of the canvas': async () => {
      // The wheel turns where the pointer is, so the pointer is put over the canvas first.
      // Scrolling by 9000 then leaves the cards far behind, until the notice about being away
      // appears.
      await running.application.window.mouse.move(700, 700);
      await running.application.window.mouse.wheel(0, 9000);
      await find('away-notice').waitFor();
    },
  });
});
