// The panels as a half view: the main one beside a stack of the others.
import { create } from '../../../ui/page/index.ts';
import { boundaryPercent } from '../../grid/weights.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { halfState, stackedPanels, stackWeightOf } from './half-state.ts';
import { divider, mount, movePanelInto, panelsHost, showPercent } from './mount.ts';

export function applyHalfSizes(): void {
  const host = panelsHost();
  // mount also runs this alone when the frame already stands, so everything is looked up from the
  // host and current state.
  host.style.setProperty('--hv-main', `${halfState.halfMainPct}%`);
  showPercent(host.querySelector(':scope > .hv-split'), halfState.halfMainPct);
  const stacked = stackedPanels();
  const weights = stacked.map(stackWeightOf);
  for (const [index, { el }] of stacked.entries()) {
    el.style.flex = String(weights[index]);
    // The first stacked panel has no divider before it, so showPercent gets null and skips it.
    showPercent(el.previousElementSibling, boundaryPercent(weights, index));
  }
}

function buildHalves(host: HTMLElement, main: ChatPanel): void {
  const onLeft = halfState.halfSide === 'left';
  host.classList.add('half-view');
  host.classList.toggle('half-left', onLeft);
  host.classList.toggle('half-right', !onLeft);
  for (const panel of chatState.panels) panel.el.classList.toggle('is-half', panel === main);
  // As a stacked panel it got an inline flex weight, which would otherwise outlast its move here.
  main.el.style.removeProperty('flex');

  const stacked = stackedPanels();
  const stack = create('div', { className: 'rest-stack' });
  const rest = stacked.length > 0 ? [divider('hv-split', 'columns'), stack] : [];
  // The stack joins the host before its panels do, since movePanelInto needs a parent in the page.
  // On the right the order is stack, divider, main.
  if (!onLeft) host.append(...rest.toReversed());
  movePanelInto(host, main);
  if (onLeft) host.append(...rest);
  for (const [i, panel] of stacked.entries()) {
    if (i > 0) stack.append(divider('hv-hsplit', 'rows', { i }));
    movePanelInto(stack, panel);
  }
}

export function mountHalves(main: ChatPanel): void {
  // The second panel on the right gives "right 1"; a new side or index rebuilds, while new weights
  // only run applyHalfSizes.
  mount(`${halfState.halfSide} ${chatState.panels.indexOf(main)}`, (host) => buildHalves(host, main), applyHalfSizes);
}
