/**
 * This module defines the HTML element that displays a guest page. It also draws the main process's overlay views on
 * top of the window's page.
 */
import { GUEST_ELEMENT } from '../../shared/guest-element';
import type { OverlayViewMessage } from '../guest-messages';
import { TYPING_EVENTS } from './guest-keyboard';
import { GuestPageElement } from './guest-page-element';
import { getMainProcessConnection } from './transport';

const endpoint = getMainProcessConnection();

customElements.define(
  GUEST_ELEMENT,
  class extends GuestPageElement {
    protected readonly endpoint = endpoint;
    protected createFirstMessage() {
      return {
        kind: 'attach' as const,
        source: this.getAttribute('src') ?? '',
        partition: this.getAttribute('partition') ?? '',
        allowsPopups: this.hasAttribute('allowpopups'),
      };
    }
  },
);

class ViewElement extends GuestPageElement {
  protected readonly endpoint = endpoint;
  constructor(private readonly view: number) {
    super();
  }
  protected createFirstMessage() {
    return { kind: 'show-view' as const, view: this.view };
  }
}
customElements.define(`${GUEST_ELEMENT}-view`, ViewElement);

// Adds these listeners before those of the document. Otherwise, the document could treat keys for a guest page as its
// own shortcuts.
for (const name of TYPING_EVENTS) {
  window.addEventListener(
    name,
    (event) => {
      if (event.target instanceof GuestPageElement && event.target.forwardEvent(event)) {
        event.stopImmediatePropagation();
      }
    },
    true,
  );
}

const views = new Map<number, ViewElement>();

/** Shows an overlay view at the given position, or moves it there. */
function placeView({
  view,
  bounds,
  isVisible,
}: Extract<OverlayViewMessage, { kind: 'place' }>): void {
  const element = views.get(view) ?? new ViewElement(view);
  const { style } = element;
  style.position = 'fixed';
  style.zIndex = '2147483647';
  style.left = `${bounds.x}px`;
  style.top = `${bounds.y}px`;
  style.width = `${bounds.width}px`;
  style.height = `${bounds.height}px`;
  style.visibility = isVisible ? 'visible' : 'hidden';
  if (views.has(view)) return;
  views.set(view, element);
  document.documentElement.append(element);
}

// Pages with a `data:` URL aren't allowed to open WebSockets.
if (location.protocol !== 'data:') {
  document.addEventListener('DOMContentLoaded', () => {
    endpoint.openStream('views').addEventListener('message', ({ data }) => {
      const frame = JSON.parse(String(data)) as OverlayViewMessage;
      if (frame.kind === 'place') {
        placeView(frame);
      } else {
        views.get(frame.view)?.remove();
        views.delete(frame.view);
      }
    });
  });
}
