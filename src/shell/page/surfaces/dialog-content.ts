import type { BoxView, DialogReply, FolderListing } from '../../surface-messages.ts';
import { element } from './elements.ts';

export interface Controls {
  reply(reply: DialogReply): void;
  /** Gives a button what a click does, or a field what Enter does. */
  acting<Control extends HTMLElement>(control: Control, action: () => void): Control;
}

export interface Content {
  element: HTMLElement;
  /** The control that has the focus at first. */
  first: HTMLElement;
  update?(listing: FolderListing): void;
  /** Offers a key to the content. True when that used it. */
  key?(key: string, focused: Element | null): boolean;
}

export function boxContent(view: BoxView, { reply, acting }: Controls): Content {
  const buttons = view.buttons.map((label, index) =>
    acting(element('button', index === view.defaultId ? 'primary' : '', label), () => reply({ step: 'button', index })),
  );
  const text = element(
    'div',
    'text',
    element('p', 'source', view.title),
    element('p', 'message', view.message),
    element('p', 'detail', view.detail),
  );
  const body = element('div', 'body', element('div', view.type === 'error' ? 'sign error' : 'sign', '!'), text);
  const box = element('div', 'box', body, element('div', 'buttons', ...buttons));
  return { element: box, first: buttons[view.defaultId] ?? buttons[0] ?? box };
}
