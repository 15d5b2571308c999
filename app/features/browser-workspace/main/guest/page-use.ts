import { withDeadline } from '../../../../../base/common/deadline';
import type { GuestContents, LeaveAnswer } from '../../../../shell';
import type { BrowserError } from '../../contract/browser-url';
import { GUEST_WORLD_ID } from '../../contract/page-tools';

/** The person or program that uses a page. "nobody" stands for the application itself. */
export type PageActor = 'user' | 'agent' | 'nobody';

interface Use {
  /** Who used the page last. Errors and confirmation requests of the page are reported to this user or agent. */
  actor: PageActor;
  /** Whether the last action of this user or agent is still running. */
  isActing: boolean;
  /** Who has clicked or typed in the current document: the user, an agent or both. */
  hands: Set<PageActor>;
  /**
   * A text that identifies the last action on the page. If an agent repeats an action, the text is the same, so the
   * repetition is recognized.
   */
  call: string;
  /** The agent's action that was blocked because leaving the page requires confirmation. */
  refused: string | null;
  /**
   * Whether the agent may leave the page although this may discard entered data. The agent confirms this by repeating
   * the refused action.
   */
  mayLeave: boolean;
  /** An error or warning that the agent hasn't received yet. */
  news: BrowserError | null;
}

const PRESSES = ['mouseDown', 'keyDown'];
const ANSWER_MS = 5000;

export const PAGE_ASKS_TO_STAY: BrowserError = {
  code: 'page_asks_to_stay',
  message:
    'The page asks for confirmation, because leaving it may discard entered data. To leave anyway, repeat the call.',
};

/**
 * Tracks whether an agent or the user is using each page, and decides whether to leave a page that asks for
 * confirmation.
 */
export class PageUse {
  private readonly uses = new WeakMap<GuestContents, Use>();

  follow(guest: GuestContents): void {
    if (this.uses.has(guest)) return;
    const use: Use = {
      actor: 'nobody',
      isActing: false,
      hands: new Set(),
      call: '',
      refused: null,
      mayLeave: false,
      news: null,
    };
    this.uses.set(guest, use);
    guest.on('input', ({ kind }) => {
      if (PRESSES.includes(kind)) this.begin(guest, 'user', { isInput: true });
    });
    guest.on('navigated', ({ isSameDocument }) => {
      if (!isSameDocument) use.hands.clear();
    });
    guest.onLeave(() => decideWhetherToLeave(use));
  }

  begin(guest: GuestContents, actor: PageActor | null, { isInput = false, call = '' } = {}): void {
    const use = this.uses.get(guest);
    if (!use) return;
    if (!actor) {
      use.isActing = true;
      return;
    }
    const mayLeave = use.refused === call;
    Object.assign(use, { actor, isActing: true, call, mayLeave, refused: null, news: null });
    if (isInput) use.hands.add(actor);
  }

  end(guest: GuestContents): BrowserError | null {
    const use = this.uses.get(guest);
    if (use?.actor === 'agent') use.isActing = false;
    return this.takeError(guest);
  }

  takeError(guest: GuestContents): BrowserError | null {
    const use = this.uses.get(guest);
    const error = use?.news ?? null;
    if (use) use.news = null;
    return error;
  }

  /**
   * Returns whether the page can ask the user to confirm leaving it. Browsers only allow this after a click or key
   * press in the page.
   */
  canAskToStay = (guest: GuestContents): boolean => (this.uses.get(guest)?.hands.size ?? 0) > 0;

  /** Returns whether the page contains unsaved input from the user. Also returns true if the page doesn't respond. */
  async hasEnteredText(guest: GuestContents): Promise<boolean> {
    if (!this.uses.get(guest)?.hands.has('user')) return false;
    const query = () => guest.evaluateIsolated<boolean>(GUEST_WORLD_ID, '__vostrelHoldsWords()');
    return withDeadline(query, ANSWER_MS, 'The page is not responding.').catch(() => true);
  }

  refuse(guest: GuestContents, message: string): void {
    const use = this.uses.get(guest);
    if (use?.actor === 'agent') use.news ??= { code: 'refused_by_browser', message };
  }
}

/** Decides whether to navigate away from a page whose `beforeunload` handler has asked for confirmation. */
function decideWhetherToLeave(use: Use): LeaveAnswer {
  const { actor, isActing, hands } = use;
  if (hands.size === 0) return 'leave';
  if (actor === 'user') return 'ask-user';
  if (actor === 'nobody' || !isActing) return hands.has('user') ? 'stay' : 'leave';
  if (use.mayLeave) return 'leave';
  use.refused = use.call;
  use.news = PAGE_ASKS_TO_STAY;
  return 'stay';
}
