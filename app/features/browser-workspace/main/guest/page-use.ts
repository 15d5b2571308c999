import { withDeadline } from '../../../../../base/common/deadline';
import type { GuestContents, LeaveAnswer } from '../../../../shell';
import type { BrowserError } from '../../contract/browser-url';
import { GUEST_WORLD } from '../../contract/page-tools';

/** On whose behalf something is done with a page. Nobody's is what the application does by itself. */
export type PageActor = 'user' | 'agent' | 'nobody';

interface Use {
  /** Who did something with the page last: what it asks or wants then concerns them. */
  actor: PageActor;
  /** They haven't ended yet. */
  isActing: boolean;
  /** Who has pressed or entered something in this document. */
  hands: Set<PageActor>;
  /** What the agent does, and to what. */
  call: string;
  /** With this one it has just heard that the page asks before it is left. */
  refused: string | null;
  /** It had, when it began the same again. */
  mayLeave: boolean;
  /** What the agent has to hear of what it did last. */
  news: BrowserError | null;
}

const PRESSES = ['mouseDown', 'keyDown'];
const ANSWER_MS = 5000;

export const PAGE_ASKS: BrowserError = {
  code: 'page_asks_to_stay',
  message:
    'The page asks before it is left: what was entered there may not be saved. To leave it all the same, do this again.',
};

/** Knows for whom a page is used, and by that who decides whether it may be left. */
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
    guest.onLeave(() => judge(use));
  }

  /** From here on, what becomes of the page is this one's doing. Null goes on with what was begun last. */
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

  /** An agent has done what it wanted. Answers what the page has refused. */
  end(guest: GuestContents): BrowserError | null {
    const use = this.uses.get(guest);
    if (use?.actor === 'agent') use.isActing = false;
    return this.takeNews(guest);
  }

  /** Some pages want something only after a while. */
  takeNews(guest: GuestContents): BrowserError | null {
    const use = this.uses.get(guest);
    const news = use?.news ?? null;
    if (use) use.news = null;
    return news;
  }

  /** Browsers let only those pages ask in which somebody has done something. */
  mayAsk = (guest: GuestContents): boolean => (this.uses.get(guest)?.hands.size ?? 0) > 0;

  /** Whether the user would lose something that he has written. A page that doesn't answer may hold it. */
  async holdsWords(guest: GuestContents): Promise<boolean> {
    if (!this.uses.get(guest)?.hands.has('user')) return false;
    const ask = () => guest.evaluateIsolated<boolean>(GUEST_WORLD, '__vostrelHoldsWords()');
    return withDeadline(ask, ANSWER_MS, 'The page does not answer.').catch(() => true);
  }

  refuse(guest: GuestContents, message: string): void {
    const use = this.uses.get(guest);
    if (use?.actor === 'agent') use.news ??= { code: 'refused_by_browser', message };
  }
}

/** The page asks before it is left. */
function judge(use: Use): LeaveAnswer {
  const { actor, isActing, hands } = use;
  if (hands.size === 0) return 'leave';
  if (actor === 'user') return 'ask-user';
  // Nobody has asked for another page: what the user has entered is worth more.
  if (actor === 'nobody' || !isActing) return hands.has('user') ? 'stay' : 'leave';
  if (use.mayLeave) return 'leave';
  use.refused = use.call;
  use.news = PAGE_ASKS;
  return 'stay';
}
