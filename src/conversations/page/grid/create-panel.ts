// Makes a panel, and gives it what the user can do to it.
import { followSendBtn, handlePaste } from '../../../chat/page/index.ts';
import { create } from '../../../ui/page/index.ts';
import { openModelChooser } from '../model/choice.ts';
import { mountModelPill } from '../model/pill.ts';
import { updatePlaceholder } from '../panel-name.ts';
import { noteDraft } from '../panels/drafts.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { relayout } from './layout.ts';
import { CORNERS, startCornerResize } from './resizing.ts';
import { scrollAllToBottom, watchScrolling } from './scrolling.ts';
import { focusPanel } from './selection.ts';

type Follow = (panel: ChatPanel) => void;

/** What the user does to a panel. Given at the start, because keys and pointer can open panels, too. */
let follow: { composerKeys: Follow; keys: Follow; pointer: Follow };

export function followPanels(given: typeof follow): void {
  follow = given;
}

/** A new panel, in no grid and without any listener. */
export function blankPanel(): ChatPanel {
  const messages = create('div', { className: 'messages', role: 'region', tabIndex: 0 });
  const attachs = create('div', { className: 'attachs hidden' });
  const pill = create('button', {
    type: 'button',
    className: 'model-pill hidden',
    title: 'Model for THIS agent — click to change',
  });
  const input = create('textarea', { rows: 1 });
  const sendBtn = create(
    'button',
    { type: 'button', className: 'sendBtn', ariaLabel: 'Enviar' },
    create('span', {}, '↑'),
  );
  const row = create('div', { className: 'composer-inner' }, pill, input, sendBtn);
  const el = create('div', { className: 'panel' }, messages, create('div', { className: 'composer' }, attachs, row));
  return {
    el,
    messages,
    input,
    sendBtn,
    attachs,
    attachments: [],
    convId: null,
    history: [],
    queue: [],
    statusEl: null,
    model: null,
    busy: false,
    stick: true,
  };
}

/** Gives a panel what that of every chat can do, wherever it stands. */
export function wireChat(panel: ChatPanel): void {
  followSendBtn(panel, () => outside.turns.sendMessage(panel));
  panel.input.addEventListener('input', noteDraft);
  panel.input.addEventListener('paste', (event) => outside.web.zuvWebTrack(handlePaste(panel, event)));
  mountModelPill(panel, openModelChooser);
  watchScrolling(panel);
  follow.composerKeys(panel);
}

function addGrips(panel: ChatPanel): void {
  for (const corner of CORNERS) {
    const grip = panel.el.appendChild(create('div', { className: `rz-corner ${corner}` }));
    grip.addEventListener('mousedown', (event) => startCornerResize(panel, event, corner));
  }
}

/** An empty panel for an agent, which stands nowhere yet. */
export function makePanel(): ChatPanel {
  const panel = blankPanel();
  addGrips(panel);
  wireChat(panel);
  follow.keys(panel);
  follow.pointer(panel);
  updatePlaceholder(panel);
  return panel;
}

/** Adds an empty panel at the end of the workspace in view, and goes there. */
export function createPanel(): ChatPanel {
  const panel = makePanel();
  chatState.panels.push(panel);
  relayout();
  focusPanel(panel);
  outside.workspaces.persistWs();
  scrollAllToBottom();
  return panel;
}
