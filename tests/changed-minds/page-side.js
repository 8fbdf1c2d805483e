// @ts-nocheck This is the page's side: the types here know Node alone.

/**
 * Prepares the page before its own scripts run. The test is its shell, and `person` sees and presses what is
 * in the window.
 */
export function preparePage() {
  /** Lets waiting work of the page run. A timer would take several milliseconds. */
  const pause = () =>
    new Promise((done) => {
      // A message to oneself arrives as a task of its own, after the work that is already due.
      // Closing the port afterwards lets the channel go.
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => {
        port1.close();
        done();
      };
      port2.postMessage('');
    });

  // Counts the calls to the shell that are still open, leaving out those held back. The page
  // counts as busy while it is above zero.
  let asked = 0;
  let isHeld = false;
  async function invoke(name, payload) {
    // Whoever waits for the page doesn't wait for media that the test holds back.
    const isAwaited = !(isHeld && name.endsWith('-generation'));
    // Decided once, when the call begins. If hold() is called before the answer comes, the count
    // still goes down exactly when it went up.
    if (isAwaited) asked += 1;
    try {
      // The page's scripts may call before the test has put askShell on the window, so early calls
      // wait here in place of failing.
      while (!window.askShell) await pause();
      return await window.askShell(name, payload);
    } finally {
      if (isAwaited) asked -= 1;
    }
  }
  // Subscribing to an event of the shell gives back a function that ends the subscription. The
  // events never come, but the page can still call what it got.
  const never = () => () => {};
  window.morlavex = {
    settings: {
      signIn: {},
      cloudBaseUrl: '',
      websiteBaseUrl: '',
      returnScheme: 'morlavex',
      analytics: {},
      hasDevelopmentAccount: false,
    },
    invoke,
    reportChangesKept() {},
    keepOpen() {},
    onBrowserAuthTokenEvent: never,
    onMenuAction: never,
    onClosing: never,
    onMcpCanvasRequest: never,
    onLinkImportProgress: never,
    onUpdaterState: never,
  };

  const find = (testId, within = document) => within.querySelector(`[data-testid="${testId}"]`);
  const findAll = (testId, within = document) => [
    ...within.querySelectorAll(`[data-testid="${testId}"]`),
  ];
  const cardOf = (id) =>
    document.querySelector(`[data-testid="canvas-node"][data-node-id="${id}"]`);
  const textOf = (element) => element?.textContent.trim() ?? '';
  const markIn = (element) => element?.querySelector('svg')?.outerHTML ?? '';

  /** Lets the page draw what has changed. */
  async function draw() {
    // One turn may only schedule the next piece of work, so the page gets three turns in a row.
    for (let i = 0; i < 3; i += 1) await pause();
  }

  /** Whether something happens by itself: an order, the one after it, or the last picture of a new clip. */
  function isBusy() {
    const { jobs } = surroundings.generationQueue.store.getState();
    const isOpen = ({ status }) => status === 'queued' || status === 'running';
    // The others wait for an input, which may never come.
    const hasInputs = (id) =>
      canvas.getNode(id)?.parentIds.every((parentId) => {
        const { type, resultUrl } = canvas.getNode(parentId) ?? {};
        return (type !== 'Image' && type !== 'Video') || resultUrl;
      });
    // A queued job starts by itself only if nobody holds it, its inputs are there and no job that
    // it depends on is still open. With A running and B depending on A, B isn't next, but A keeps
    // the page busy.
    const isNext = ({ status, held, nodeId, dependencies }) =>
      status === 'queued' &&
      !held &&
      hasInputs(nodeId) &&
      !jobs.some((job) => dependencies.includes(job.nodeId) && isOpen(job));
    // While the test holds media back, a running job would never end, so it doesn't count as work.
    const isWorking = ({ status }) => status === 'running' && !isHeld;
    const lacksStill = ({ type, resultUrl, lastFrame }) =>
      type === 'Video' && resultUrl && !lastFrame;
    return (
      asked > 0 ||
      jobs.some((job) => isWorking(job) || isNext(job)) ||
      canvas.getState().nodes.some(lacksStill)
    );
  }

  /** Waits until the page does nothing more by itself, or only waits for the person. */
  async function rest() {
    const end = performance.now() + 5000;
    // Two quiet rounds in a row are needed. A busy one sets the count to -1, which the loop raises
    // to 0, so counting starts again. After five seconds this returns without an error, even if
    // the page is still busy.
    for (let quiet = 0; quiet < 2 && performance.now() < end; quiet += 1) {
      await new Promise(requestAnimationFrame);
      await draw();
      if (isBusy()) quiet = -1;
    }
  }

  async function press(testId, within) {
    const element = find(testId, within);
    if (!element) throw new Error(`There is no ${testId}`);
    // A click on a disabled button does nothing and says nothing, so the test has to fail here.
    if (element.disabled) throw new Error(`${testId} is disabled`);
    // Unlike a real press, click() doesn't move the focus, so that is done first. Scrolling is
    // prevented because it would shift the canvas.
    element.focus({ preventScroll: true });
    element.click();
    await draw();
  }

  const readModel = (button) =>
    button && { name: textOf(button), label: button.ariaLabel, mark: markIn(button) };

  // A control that is drawn as a span in place of a button can't be pressed, and is reported as
  // locked.
  const readControl = (control) => ({
    testId: control.dataset.testid,
    text: textOf(control),
    title: control.title,
    isOn: control.getAttribute('aria-pressed') === 'true',
    isLocked: control.tagName === 'SPAN',
  });

  /** Shows the inputs of a card. Those of a card with results are behind a button. */
  async function withInputs(card, work) {
    // Without the button the inputs are open already, and neither call changes anything. With it,
    // the second call closes what the first has opened, so reading leaves the card as it was.
    const toggle = async () => {
      find('node-input-preview-toggle', card)?.click();
      await draw();
    };
    await toggle();
    const done = await work(card);
    await toggle();
    return done;
  }

  // Reads the number from the card's own words: "2 images · 3 sounds" gives 3, "1 sound" gives 1,
  // and a card that mentions none gives 0.
  const countSounds = (card) =>
    Number(
      [...card.querySelectorAll('span')]
        .map((one) => /(?:^|· )(\d+) sounds?$/.exec(textOf(one))?.[1])
        .find(Boolean) ?? 0,
    );

  // The card tells only how many sounds it uses, not which. They are taken to be the first of its
  // audio parents, in the order of parentIds: with three parents and "2 sounds", the first two.
  const readInputs = (card) => ({
    sounds: canvas
      .getNode(card.dataset.nodeId)
      .parentIds.filter((id) => canvas.getNode(id)?.type === 'Audio')
      .slice(0, countSounds(card)),
    inputs: [...card.querySelectorAll('div[data-input-id]')].map((input) => ({
      id: input.dataset.inputId,
      label: textOf(input),
      picture: input.querySelector('img')?.src,
    })),
    switches: [...card.querySelectorAll('[data-testid^="video-switch-"]')].map((button) => ({
      testId: button.dataset.testid,
      text: textOf(button),
    })),
  });

  const countSteps = () => canvas.getState().history.past.length;

  async function look() {
    // Links and assets have panels without a model.
    const panel = find('node-model-picker')?.closest('[data-testid="node-controls"]');
    const picker = find('selection-model-picker');
    const seen = { alerts: findAll('alert').map(textOf), steps: countSteps() };
    if (!panel) return { ...seen, selection: readModel(picker) };
    const card = panel.closest('[data-testid="canvas-node"]');
    const field = find('node-prompt-input', panel);
    // Entries of menus lie inside popovers and carry similar test ids, so they are left out, as
    // are wrappers that are neither a button nor a span.
    const controls = [...panel.querySelectorAll('[data-testid^="node-"]')].filter(
      (one) => (one.tagName === 'BUTTON' || one.tagName === 'SPAN') && !one.closest('[popover]'),
    );
    // The inputs are read last, because that may click on the card. Everything else has been read
    // by then.
    return {
      ...seen,
      panel: {
        id: card.dataset.nodeId,
        words: field?.value,
        isWriting: !field?.readOnly,
        texts: findAll('prompt-sent-words', panel).map(textOf),
        model: readModel(find('node-model-picker', panel)),
        controls: controls.map(readControl),
        notice: findAll('node-model-notice', panel).map(textOf).join(' '),
        error: textOf(find('node-error-report', panel)),
        ...(await withInputs(card, readInputs)),
      },
    };
  }

  /** Opens the menu of a button, and lists its options. */
  async function open(testId) {
    await press(testId);
    // Besides plain choices, this lists entries that open a further menu, which are marked by
    // aria-haspopup.
    const options = find(`${testId}-menu`).querySelectorAll(
      '[role="menuitemradio"], [role="option"], [aria-haspopup]',
    );
    return [...options].map((option) => ({
      testId: option.dataset.testid,
      text: textOf(option),
      mark: markIn(option),
    }));
  }

  async function openSelectionModels() {
    await press('selection-model-picker');
    return [...document.querySelectorAll('[data-testid^="selection-model-option-"]')].map(
      (option) => ({ testId: option.dataset.testid, text: option.title, mark: markIn(option) }),
    );
  }

  async function closeMenus() {
    const open = [...document.querySelectorAll(':popover-open')];
    // An inner popover stands later in the document than the one around it, so going backwards
    // closes the inner one first.
    for (const menu of open.reverse()) menu.hidePopover();
    await draw();
  }

  async function write(text) {
    const field = find('node-prompt-input');
    field.focus({ preventScroll: true });
    // A framework may put a value property of its own on the element, as React does to notice
    // changes. The setter of the prototype goes past it, so the input event below is taken for
    // real typing.
    const { set } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value');
    set.call(field, text);
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    field.blur();
    await draw();
  }

  async function select(ids) {
    canvas.select(ids);
    await draw();
  }

  async function run(action, context = {}) {
    const { isAvailable, run } = canvasActions[action];
    // The action works on the selected cards unless the context names others.
    const given = { nodeIds: canvas.getState().selectedNodeIds, ...context };
    // Only a plain false stops the action; one without isAvailable counts as available. The caller
    // learns from the result whether anything was run.
    if (isAvailable?.(given) === false) return false;
    run(given);
    await draw();
    return true;
  }

  /** The card, once it is drawn. Those that are out of sight are not. */
  async function drawnCard(id) {
    const isDrawn = () => cardOf(id)?.querySelector('[data-testid="canvas-node-card"]');
    if (!isDrawn()) {
      const { x, y } = canvas.getNode(id);
      // Brings the card's corner to (400, 200) on the screen. For x = -820 the view is shifted by
      // 687, and 687 - 820 * 0.35 is 400.
      const viewport = { x: 400 - x * 0.35, y: 200 - y * 0.35, zoom: 0.35 };
      canvas.edit({ kind: 'viewport', viewport });
    }
    // Waits for at most 100 frames. If the card hasn't been drawn by then, the caller gets
    // whatever is there, which may be null.
    for (let frame = 0; frame < 100 && !isDrawn(); frame += 1) {
      await new Promise(requestAnimationFrame);
    }
    return cardOf(id);
  }

  // The browser doesn't know the pointer that draws lines here, and would refuse to give it away.
  Element.prototype.setPointerCapture = () => {};

  /** Draws a line from one card to another. */
  async function connect(from, to) {
    const middleOf = (element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      return { clientX: x + width / 2, clientY: y + height / 2 };
    };
    // The three events share one pointer id, so they count as one movement, and the button is down
    // unless the fields say otherwise.
    const send = (type, element, fields) =>
      element.dispatchEvent(
        new PointerEvent(type, { bubbles: true, pointerId: 7, buttons: 1, ...fields }),
      );
    const connector = find('node-connector-right', await drawnCard(from));
    const end = middleOf(find('canvas-node-card', await drawnCard(to)));
    // The start is measured only now, because fetching the second card may have moved the view and
    // the connector with it.
    send('pointerdown', connector, middleOf(connector));
    send('pointermove', document.body, end);
    send('pointerup', document.body, { ...end, buttons: 0 });
    await draw();
  }

  async function disconnect(parentId, childId) {
    // The line is selected in place of cards, and the empty list keeps the action from being given
    // any card to delete.
    canvas.selectConnection({ parentId, childId });
    await run('deleteSelection', { nodeIds: [] });
  }

  const pressOnCard = async (id, testId) =>
    withInputs(await drawnCard(id), (card) => press(testId, card));

  // Looks for the button without opening the inputs first, unlike pressOnCard.
  const pressOnResult = async (id, testId) => press(testId, await drawnCard(id));
  const hasOnCard = async (id, testId) => find(testId, await drawnCard(id)) !== null;

  /** The cards in the queue that wait until somebody presses "Generate". */
  const listHeldIds = () =>
    surroundings.generationQueue.store
      .getState()
      .jobs.filter((job) => job.status === 'queued' && job.held)
      .map(({ nodeId }) => nodeId);

  const runQueue = () => surroundings.generateNodes(listHeldIds());

  // Changes the document directly, so it also works for cards whose panel isn't open. No field
  // sees any typing.
  const writeText = async (id, prompt) => {
    canvas.edit({ kind: 'patch', id, patch: { prompt } });
    await draw();
  };

  const moveInput = async (id, inputId, key) =>
    withInputs(await drawnCard(id), async (card) => {
      // The inputs must be open for this button to exist. The key goes to the button itself and
      // bubbles, so a listener on an element around it hears it too.
      const name = card.querySelector(`button[data-input-id="${inputId}"]`);
      name.focus({ preventScroll: true });
      name.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
      await draw();
    });

  /** Opens a project as it was saved. */
  async function openProject({ workflowId, ...saved }) {
    // The fixed view replaces the one that was saved, so cards appear at the same places whenever
    // a project is opened.
    const document = {
      ...surroundings.readDocument(saved),
      viewport: { x: 480, y: 60, zoom: 0.35 },
    };
    // The queue of this project is loaded before its document opens, and work is resumed only once
    // the cards that it belongs to are there.
    await surroundings.loadQueue(workflowId);
    canvas.open(document, { workflowId, revision: 1 });
    canvas.settle();
    surroundings.resumeGenerations();
    await rest();
  }

  /** Adds what the history offers for the last result of this card. */
  async function placeFromHistory(id) {
    const { type, resultUrl, resultUrls, prompt, imageModel, videoModel } = canvas.getNode(id);
    // Of several results the last one counts: [a, b] gives b. A card without a list gives its
    // single result.
    const url = resultUrls?.at(-1) ?? resultUrl;
    const item = { id, filename: id, createdAt: '', prompt, url };
    const [kind, model] = type === 'Video' ? ['videos', videoModel] : ['images', imageModel];
    await surroundings.placeFromHistory(kind, { ...item, type: kind, model });
    await rest();
  }

  /** Adds a blueprint that was made of this card alone. */
  async function placeBlueprint(id) {
    const group = { id: 'group', label: 'Blueprint', nodeIds: [id] };
    // The card itself isn't changed: a copy of it joins a group made up for this purpose, since a
    // blueprint is described from a group and its members.
    const members = [{ ...canvas.getNode(id), groupId: group.id }];
    const stored = { id: 'blueprint', ...surroundings.describeBlueprint(group, members) };
    const { x, y } = canvas.getNode(id);
    const { nodes } = surroundings.placeBlueprint(surroundings.readBlueprint(stored), {
      x,
      y: y + 700,
    });
    // The new cards lose their group, so they stand on the canvas as single cards, 700 below the
    // one they came from.
    canvas.edit({ kind: 'add', nodes: nodes.map(({ groupId: _, ...node }) => node) });
    canvas.select(nodes.map((node) => node.id));
    await rest();
  }

  /** The ids of the recipes of the node library that the present keys can pay for. */
  const listRecipes = () =>
    surroundings.NODE_LIBRARY_ENTRIES.filter(surroundings.canRunRecipe).map(({ id }) => id);

  async function placeRecipe(id) {
    surroundings.placeRecipe(surroundings.NODE_LIBRARY_ENTRIES.find((entry) => entry.id === id));
    await rest();
  }

  // Spreads the callouts among the other fields and adds the workflow id, which openProject takes
  // out again.
  const saveProject = () => {
    const { callouts, ...saved } = canvas.getDocument();
    return { ...saved, ...callouts, workflowId: canvas.getState().workflowId };
  };

  /** Has keys for these providers. That for `checked` was typed anew, and its provider looks at it. */
  const putKeys = (ids, checked) =>
    surroundings.putProviders(
      Object.fromEntries(
        ids.map((id) => [id, { status: id === checked ? 'validating' : 'valid', keyValues: {} }]),
      ),
    );

  /** Says how the account stands that pays for the models of Morlavex. */
  const setAccount = (status) =>
    surroundings.session.store.setState({
      session: { managedProvider: { status } },
      isConfirmed: true,
    });

  const switchOn = (ids) => surroundings.writeEnabledModelIds(new Set(ids));

  function listNodes() {
    // Read once for the whole list, not again for each card.
    const held = listHeldIds();
    return canvas.getState().nodes.map(({ id, type, parentIds, status, resultUrl }) => ({
      id,
      type,
      parentIds,
      status,
      resultUrl,
      isHeld: held.includes(id),
    }));
  }

  async function callTool(toolName, input) {
    const { assistantTools } = await loadAgents();
    const { workflowId = '', openings } = canvas.getState();
    // Each call gets a run id of its own, so no two calls belong to the same run. The target names
    // the project that is open at this moment.
    const origin = { runId: crypto.randomUUID(), target: { workflowId, openings } };
    const call = { toolCallId: crypto.randomUUID(), toolName, input };
    const answer = await assistantTools.executeToolCall(call, origin);
    await draw();
    return answer;
  }

  const { now } = Date;
  let passed = 0;
  // The clock still runs, but ahead by what the test has let pass: letTimePass(5) adds 300,000
  // milliseconds. Timers and performance.now() don't notice, so the limit in rest() stays at five
  // real seconds.
  Date.now = () => now.call(Date) + passed;
  const letTimePass = (minutes) => {
    passed += minutes * 60_000;
  };

  // What the test can do in the page. These functions share the open calls, the hold and the
  // shifted clock above, so a change made through one of them shows in the others.
  window.person = {
    letTimePass,
    draw,
    rest,
    press,
    look,
    open,
    closeMenus,
    openSelectionModels,
    write,
    select,
    run,
    connect,
    disconnect,
    pressOnCard,
    moveInput,
    hasOnCard,
    pressOnResult,
    runQueue,
    placeFromHistory,
    placeBlueprint,
    listRecipes,
    placeRecipe,
    writeText,
    openProject,
    saveProject,
    putKeys,
    setAccount,
    switchOn,
    listNodes,
    callTool,
    forget: () => surroundings.resetSessionModelMemory(),
    selected: () => canvas.getState().selectedNodeIds,
    countSteps,
    // Counts for calls that begin from now on, and for how running jobs are judged. Calls that are
    // already open keep their place in the count.
    hold(isNowHeld) {
      isHeld = isNowHeld;
    },
    // Must come before whatever uses the surroundings, such as rest(), the queue or the keys. The
    // account is set last because its session is part of them.
    async signIn() {
      window.surroundings = await loadSurroundings();
      setAccount('ready');
    },
  };
}
