import type { BrowserAnnotationPill, ContextPill } from '../conversation/pills/context-pill';
import {
  type HeldPills,
  lastingPills,
  NO_PILLS,
  withAnnotation,
  withAnnotationComment,
} from '../conversation/pills/held-pills';
import type { AccountDraft } from '../services/cloud/account-query-client';
import type { KeptTexts } from '../services/kept-texts/kept-texts';
import { keptTexts } from '../services/kept-texts/texts-of-account';
import { createSnapshotStore, type SnapshotStore } from '../services/snapshot-store';

type Places = ReadonlyMap<string, HeldPills>;

/** The context that an account's half-written prompts take along, chat by chat. */
export class ContextPillDrafts implements AccountDraft {
  private readonly places: SnapshotStore<Places>;
  private readonly kept: KeptTexts;
  /** Marks on which the user is writing: nobody sees them here until they are done, or after a crash. */
  private readonly unfinished = new Map<string, BrowserAnnotationPill>();
  private isRetired = false;

  constructor(accountId: string | null) {
    this.kept = keptTexts(accountId ?? '');
    const held = this.kept.list('quotes').map(([place, text]): [string, HeldPills] => {
      const pills: ContextPill[] = JSON.parse(text);
      return [place, { pills, reserved: [] }];
    });
    this.places = createSnapshotStore<Places>(new Map(held));
  }

  subscribe = (listener: () => void) => this.places.subscribe(listener);

  at = (place: string): HeldPills => this.places.getSnapshot().get(place) ?? NO_PILLS;

  set(place: string, pills: ContextPill[]): void {
    this.put(place, { ...this.at(place), pills });
  }

  /** Holds the pills of a send in flight: they are only counted. */
  reserve(place: string, group: ContextPill[]): void {
    const held = this.at(place);
    this.put(place, { ...held, reserved: [...held.reserved, group] });
  }

  /** Ends a reservation; its pills go where `restoreTo` says, before what was added since. */
  settle(group: ContextPill[], restoreTo: string | null): void {
    for (const [place, held] of this.places.getSnapshot()) {
      if (!held.reserved.includes(group)) continue;
      this.put(place, { ...held, reserved: held.reserved.filter((other) => other !== group) });
      if (restoreTo === null) return;
      const { pills } = this.at(restoreTo);
      const isGone = ({ id }: ContextPill) => !pills.some((pill) => pill.id === id);
      this.set(restoreTo, [...group.filter(isGone), ...pills]);
      return;
    }
  }

  keepUnfinished(place: string, mark: BrowserAnnotationPill | null): void {
    if (mark) this.unfinished.set(place, mark);
    else if (!this.unfinished.delete(place)) return;
    this.keep(place);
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

  private put(place: string, held: HeldPills): void {
    if (this.isRetired) return;
    const places = new Map(this.places.getSnapshot());
    if (held.pills.length + held.reserved.length === 0) places.delete(place);
    else places.set(place, held);
    this.places.publish(places);
    this.keep(place);
  }

  private keep(place: string): void {
    if (this.isRetired) return;
    const held = this.at(place);
    const mark = this.unfinished.get(place);
    const withMark =
      mark &&
      (withAnnotation(held, mark) ?? withAnnotationComment(held, mark.annotationId, mark.comment));
    const lasting = lastingPills(withMark ?? held.pills);
    this.kept.write('quotes', place, lasting.length > 0 ? JSON.stringify(lasting) : null);
  }
}
