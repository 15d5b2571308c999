import { listenLast } from './last-listener';

/** The application's colours where its page has them, else the system's. */
const STYLE = `
  :host {
    position: fixed; inset: auto; margin: 0; padding: 4px; border: 0; min-width: 160px;
    box-sizing: border-box; border-radius: var(--radius-lg, 10px); cursor: default;
    background: var(--popover, Canvas); color: var(--popover-foreground, CanvasText);
    box-shadow: var(--shadow-popover, 0 0 0 1px GrayText, 0 4px 16px rgb(0 0 0 / 25%));
    font: 13px/20px var(--font-sans, system-ui); user-select: none;
  }
  div { padding: 4px 8px; border-radius: var(--radius, 6px); }
  div[aria-disabled="true"] { opacity: 0.45; }
  div.current { background: var(--selected, SelectedItem); }
`;

interface Choice {
  label: string;
  isPossible: boolean;
  run: () => void;
}

const edit = (command: string) => document.execCommand(command);

const isTextField = (element: unknown): element is HTMLInputElement | HTMLTextAreaElement =>
  element instanceof HTMLTextAreaElement ||
  // Others have no text to mark.
  (element instanceof HTMLInputElement &&
    /^(text|search|url|tel|email|password|number)$/.test(element.type));

/** What can be done with the text at this place; nothing where there is none. */
function choicesAt(event: Event, paste: () => void): Choice[] {
  const [target] = event.composedPath();
  const field = isTextField(target) ? target : null;
  const isEditable = field
    ? !field.readOnly && !field.disabled
    : target instanceof HTMLElement && target.isContentEditable;
  const isSecret = field?.type === 'password';
  const hasSelection = document.getSelection()?.toString() !== '' && !isSecret;
  const copy = { label: 'Copy', isPossible: hasSelection, run: () => edit('copy') };
  if (!isEditable) return hasSelection ? [copy] : [];
  return [
    { label: 'Cut', isPossible: hasSelection, run: () => edit('cut') },
    copy,
    { label: 'Paste', isPossible: true, run: paste },
    { label: 'Select all', isPossible: true, run: () => edit('selectAll') },
  ];
}

/**
 * The one open menu. The focus and the selection stay where they are, since the commands are for
 * them; the keys come here all the same.
 */
function openMenu(choices: Choice[], x: number, y: number): () => void {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  const style = new CSSStyleSheet();
  style.replaceSync(STYLE);
  root.adoptedStyleSheets = [style];
  host.popover = 'manual';
  host.role = 'menu';
  const possible = choices.filter(({ isPossible }) => isPossible);
  const rows = new Map<Choice, HTMLElement>();
  let current: Choice | undefined;

  const mark = (choice: Choice | undefined) => {
    current = choice;
    for (const [each, row] of rows) row.classList.toggle('current', each === choice);
  };
  const settle = (choice: Choice | undefined) => {
    close();
    choice?.run();
  };
  for (const choice of choices) {
    const row = document.createElement('div');
    row.role = 'menuitem';
    row.textContent = choice.label;
    row.ariaDisabled = String(!choice.isPossible);
    row.addEventListener('pointermove', () => mark(choice.isPossible ? choice : undefined));
    row.addEventListener('click', () => {
      if (choice.isPossible) settle(choice);
    });
    rows.set(choice, row);
    root.append(row);
  }
  for (const name of ['mousedown', 'pointerup', 'mouseup', 'click', 'contextmenu']) {
    host.addEventListener(name, (event) => {
      event.stopPropagation();
      event.preventDefault();
    });
  }

  const listening = new AbortController();
  const close = () => {
    listening.abort();
    host.remove();
  };
  const leave = (event: Event) => {
    if (event.target !== host) close();
    // The document would take it for a press beside what it has open itself.
    else event.stopImmediatePropagation();
  };
  const takeKey = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    const place = current ? possible.indexOf(current) : -1;
    if (event.key === 'ArrowDown') mark(possible[(place + 1) % possible.length]);
    else if (event.key === 'ArrowUp') mark(possible.at(place < 0 ? -1 : place - 1));
    else if (event.key === 'Enter' || event.key === ' ') settle(current);
    else if (event.key === 'Escape' || event.key === 'Tab') close();
  };
  const options = { capture: true, signal: listening.signal };
  window.addEventListener('keydown', takeKey, options);
  window.addEventListener('pointerdown', leave, options);
  window.addEventListener('wheel', leave, { ...options, passive: true });
  window.addEventListener('resize', close, options);
  window.addEventListener('blur', leave, options);

  document.documentElement.append(host);
  host.showPopover();
  const { offsetWidth, offsetHeight } = host;
  host.style.left = `${Math.max(0, Math.min(x, window.innerWidth - offsetWidth))}px`;
  host.style.top = `${y + offsetHeight > window.innerHeight ? Math.max(0, y - offsetHeight) : y}px`;
  return close;
}

/** In place of the browser's menu: what people do with text, and nothing where there is none. */
export function offerEditMenu(paste: () => void): void {
  let close = () => {};
  listenLast('contextmenu', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    close();
    const choices = choicesAt(event, paste);
    if (choices.length > 0) close = openMenu(choices, event.clientX, event.clientY);
  });
}
