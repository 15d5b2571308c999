import {
  addAnnotation,
  type ComposerPills,
  changeAnnotationComment,
  getStorablePills,
  NO_PILLS,
} from '../conversation/pills/composer-pills';
import type { BrowserAnnotationPill, ContextPill } from '../conversation/pills/context-pill';
import type { AccountDraft } from '../services/cloud/account-query-client';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import type { UnsentTexts } from '../services/kept-texts/unsent-texts';
import { createSnapshotStore, type SnapshotStore } from '../services/snapshot-store';

type Places = ReadonlyMap<string, ComposerPills>;

/** Stores the context items of an account's unsent prompts by chat. */
export class ContextPillDrafts implements AccountDraft {
  private readonly places: SnapshotStore<Places>;
  private readonly kept: UnsentTexts;
  /**
   * Annotations whose comments the user is still writing. They are only stored in case of a crash, and not shown as
   * items.
   */
  private readonly unfinished = new Map<string, BrowserAnnotationPill>();
  private isRetired = false;

  constructor(accountId: string | null) {
    this.kept = getUnsentTexts(accountId ?? '');
    const held = this.kept.list('quotes').map(([place, text]): [string, ComposerPills] => {
      const pills: ContextPill[] = JSON.parse(text);
      return [place, { pills, reserved: [] }];
    });
    this.places = createSnapshotStore<Places>(new Map(held));
  }

  subscribe = (listener: () => void) => this.places.subscribe(listener);

  at = (place: string): ComposerPills => this.places.getSnapshot().get(place) ?? NO_PILLS;

  set(place: string, pills: ContextPill[]): void {
    this.put(place, { ...this.at(place), pills });
  }

  /**
   * Hides the context items of a prompt that is being sent. Until `settle` is called, they still count toward the
   * limit.
   */
  reserve(place: string, group: ContextPill[]): void {
    const held = this.at(place);
    this.put(place, { ...held, reserved: [...held.reserved, group] });
  }

  /**
   * Must be called when the prompt has been sent or refused. A refused prompt's items are restored to the chat
   * `restoreTo`, before those that were added since.
   */
  settle(group: ContextPill[], restoreTo: string | null): void {
    for (const [place, held] of this.places.getSnapshot()) {
      if (!held.reserved.includes(group)) continue;
      this.put(place, { ...held, reserved: held.reserved.filter((other) => other !== group) });
      if (restoreTo === null) return;
      const { pills } = this.at(restoreTo);
      const isMissing = ({ id }: ContextPill) => !pills.some((pill) => pill.id === id);
      this.set(restoreTo, [...group.filter(isMissing), ...pills]);
      return;
    }
  }

  keepUnfinished(place: string, mark: BrowserAnnotationPill | null): void {
    if (mark) this.unfinished.set(place, mark);
    else if (!this.unfinished.delete(place)) return;
    this.save(place);
  }

  move = (from: string, to: string): void => {
    const mark = this.unfinished.get(from);
    if (mark) {
      this.keepUnfinished(to, mark);
      this.keepUnfinished(from, null);
    }
    const moved = this.at(from);
    if (moved === NO_PILLS) return;
    const held = this.at(to);
    this.put(from, NO_PILLS);
    this.put(to, {
      pills: [...held.pills, ...moved.pills],
      reserved: [...held.reserved, ...moved.reserved],
    });
  };

  retire(): void {
    this.isRetired = true;
    this.places.publish(new Map());
  }

  private put(place: string, held: ComposerPills): void {
    if (this.isRetired) return;
    const places = new Map(this.places.getSnapshot());
    if (held.pills.length + held.reserved.length === 0) places.delete(place);
    else places.set(place, held);
    this.places.publish(places);
    this.save(place);
  }

  private save(place: string): void {
    if (this.isRetired) return;
    const held = this.at(place);
    const mark = this.unfinished.get(place);
    const withMark =
      mark &&
      (addAnnotation(held, mark) ?? changeAnnotationComment(held, mark.annotationId, mark.comment));
    const lasting = getStorablePills(withMark ?? held.pills);
    this.kept.write('quotes', place, lasting.length > 0 ? JSON.stringify(lasting) : null);
  }
}
