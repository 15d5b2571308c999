import {
  BROWSER_ANNOTATION_LIMITS,
  type BrowserAnnotationAction,
  type BrowserAnnotationRect,
  type BrowserAnnotationTarget,
} from '../../contract/annotations';
import { getPageViewport, isAnnotatedElementMissing } from './annotation-targets';
import { editorOutsideAction } from './gestures';
import { createElement } from './overlay-elements';

const MARGIN = 12;
/** The distance between an annotation and its comment card. */
const GAP = 18;
const ROOM_BELOW = 190;

const ICONS = {
  close: 'M18 6 6 18M6 6l12 12',
  delete:
    'M10 11v6M14 11v6M19 6v14a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2V6M3 6h18M8 6V4a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v2',
  edit: 'M21.2 6.8a1 1 0 0 0-4-4L3.8 16.2a2 2 0 0 0-.5.8L2 21.4a.5.5 0 0 0 .6.6l4.4-1.3a2 2 0 0 0 .8-.5zM15 5l4 4',
  send: 'm5 12 7-7 7 7M12 19V5',
};
const SVG = 'http://www.w3.org/2000/svg';

const targetExcerpt = (target: BrowserAnnotationTarget): string =>
  target.kind === 'region'
    ? 'Selected area'
    : target.textPreview || target.name || `${target.tag} element`;

interface ShownComment {
  target: BrowserAnnotationTarget;
  /** "create" for a new annotation, "update" for an existing one. */
  action: 'create' | 'update';
  isEditing: boolean;
  number: number;
  comment: string;
}

interface CardActions {
  submit(target: BrowserAnnotationTarget, action: BrowserAnnotationAction, comment: string): void;
  /** Called with the comment after each change, and with an empty string if it is discarded. */
  sendDraft(
    target: BrowserAnnotationTarget,
    action: BrowserAnnotationAction,
    comment: string,
  ): void;
  onClosed(shown: ShownComment): void;
}

/** Creates an icon button for the comment card. It ignores clicks that a script of the page has simulated. */
function editorButton(
  label: string,
  icon: keyof typeof ICONS,
  onClick: () => void,
): HTMLButtonElement {
  const button = createElement('button', icon);
  button.type = 'button';
  button.title = label;
  button.ariaLabel = label;
  const svg = document.createElementNS(SVG, 'svg');
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.setAttribute('aria-hidden', 'true');
  const path = document.createElementNS(SVG, 'path');
  path.setAttribute('d', ICONS[icon]);
  svg.append(path);
  button.append(svg);
  button.addEventListener('click', (event) => {
    event.preventDefault();
    event.stopPropagation();
    if (event.isTrusted) onClick();
  });
  return button;
}

/** The card in which the user reads, edits and deletes the comment of an annotation. */
export class CommentCard {
  readonly element = createElement('section', 'card');
  shown: ShownComment | null = null;
  private isDirty = false;
  private readonly note = createElement('p', 'gone');
  private text: HTMLTextAreaElement | null = null;

  constructor(private readonly actions: CardActions) {
    this.element.hidden = true;
    this.note.textContent = 'This part of the page no longer exists.';
    this.element.addEventListener('animationend', () => this.element.classList.remove('shaking'));
  }

  get hasUnsavedText(): boolean {
    return this.shown !== null && this.isDirty;
  }

  show(shown: ShownComment): void {
    this.shown = shown;
    this.isDirty = false;
    const { target, isEditing, comment } = shown;
    const header = createElement('header');
    const excerpt = createElement('span');
    excerpt.textContent = targetExcerpt(target);
    header.append(excerpt);
    if (!isEditing) {
      header.append(
        editorButton('Delete comment', 'delete', () => this.actions.submit(target, 'delete', '')),
        editorButton('Edit comment', 'edit', () =>
          this.show({ ...shown, action: 'update', isEditing: true }),
        ),
      );
    }
    const close = editorButton('Close comment', 'close', this.close);
    header.append(close);
    this.text = null;
    const body = isEditing ? this.createEditor(shown) : createElement('p', comment ? '' : 'empty');
    if (!isEditing) body.textContent = comment || 'No comment added';
    this.element.replaceChildren(header, this.note, body);
    // The card must be visible before one of its elements can receive the focus.
    this.element.hidden = false;
    (body.querySelector('textarea') ?? close).focus({ preventScroll: true });
  }

  /**
   * Positions the card next to its annotation. If the annotation is no longer visible, the card stays where it was, so
   * that the user can still close it.
   */
  updatePosition(mark: BrowserAnnotationRect | null): void {
    if (!this.shown) return;
    this.note.hidden = mark !== null || !isAnnotatedElementMissing(this.shown.target);
    const rect = mark ?? (this.element.style.left ? null : this.shown.target.rect);
    if (!rect) return;
    const viewport = getPageViewport();
    const width = Math.min(312, Math.max(220, viewport.width - 2 * MARGIN));
    const isRoomRight = rect.x + width + GAP + 10 <= viewport.width;
    const left = Math.max(MARGIN, isRoomRight ? rect.x + GAP : rect.x - width - GAP);
    const top = Math.max(MARGIN, Math.min(rect.y - 10, viewport.height - ROOM_BELOW));
    Object.assign(this.element.style, { left: `${left}px`, top: `${top}px`, width: `${width}px` });
  }

  close = (): void => {
    const { shown } = this;
    this.shown = null;
    this.element.hidden = true;
    this.element.style.left = '';
    this.element.replaceChildren();
    if (!shown) return;
    if (this.isDirty) this.actions.sendDraft(shown.target, shown.action, '');
    this.actions.onClosed(shown);
  };

  /**
   * Called when the user clicks outside the card or presses Escape. A changed comment isn't discarded: the card
   * shakes instead.
   */
  requestClose(): void {
    if (editorOutsideAction(this.shown?.isEditing ?? false, this.isDirty) === 'dismiss') {
      this.close();
      return;
    }
    this.element.classList.remove('shaking');
    // Reading the width forces a layout, which restarts the animation.
    void this.element.offsetWidth;
    this.element.classList.add('shaking');
  }

  /** Moves the focus back to the comment after the user has clicked somewhere else. */
  restoreFocus(): void {
    this.text?.focus({ preventScroll: true });
  }

  /** Submits the comment when the user presses Enter without Shift. Returns whether the comment was submitted. */
  handleKey({ key, shiftKey, isComposing, keyCode }: KeyboardEvent): boolean {
    const { shown, text } = this;
    const root = this.element.getRootNode() as ShadowRoot;
    if (key !== 'Enter' || shiftKey || isComposing || keyCode === 229) return false;
    if (!shown || !text || root.activeElement !== text) return false;
    this.actions.submit(shown.target, shown.action, text.value.trim());
    return true;
  }

  private createEditor({ target, action, number, comment }: ShownComment): HTMLElement {
    const editor = createElement('div', 'editor');
    const textArea = createElement('textarea');
    this.text = textArea;
    textArea.maxLength = BROWSER_ANNOTATION_LIMITS.commentChars;
    textArea.rows = 1;
    textArea.value = comment;
    textArea.placeholder = 'Add a comment…';
    textArea.ariaLabel = `Comment for annotation ${number}`;
    textArea.addEventListener('input', () => {
      this.isDirty = textArea.value !== comment;
      this.actions.sendDraft(target, action, this.isDirty ? textArea.value : '');
    });
    const label = action === 'create' ? 'Add comment' : 'Save comment';
    const send = editorButton(label, 'send', () =>
      this.actions.submit(target, action, textArea.value.trim()),
    );
    editor.append(textArea, send);
    return editor;
  }
}
