import type { BrowserLocator } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import type { GuestContents, KeyboardInput, MouseInput } from '../../../../shell';
import type { BrowserError } from '../../contract/browser-url';
import { PAGE_IS_STUCK } from '../../contract/page-notices';
import type { LocatorProbe, ProbedElement, ProbeRequest } from '../../contract/page-tools';
import { type ActionTime, pageInspectionWithTimeout } from './action-time';
import { isOfSite } from './call-subject';
import { elementQuery, strictLocatorError, validateLocator } from './locators';
import type { BrowserPageRuntime } from './page-runtime';
import { CANCELLED, isTransientPageExecutionError, ToolFailure, toolFailure } from './tool-errors';
import { validateInteractionUrl } from './tool-targets';

type Test = (element: ProbedElement) => boolean;

/** How long a page may need to draw itself anew. */
const LONGEST_DRAWING_MS = 1000;

const throwError = (error: BrowserError | null): void => {
  if (error) throw new ToolFailure(error.code, error.message);
};

/** One call on one page, from finding the element to the last input. */
export class PageAction {
  /** What the last look at the page found. */
  matchCount = 0;
  /** The document in which the element was found: no other one gets any input. */
  private revision: number | null = null;
  private lostSince: number | null = null;

  constructor(
    readonly runtime: BrowserPageRuntime,
    readonly guest: GuestContents,
    readonly time: ActionTime,
    readonly signal: AbortSignal,
    /** The only one that gets input; without it all do. */
    private readonly site?: string,
  ) {}

  /** From here on the call is about this document alone. */
  stayHere(): void {
    this.revision = this.runtime.revision(this.guest);
  }

  get hasLeft(): boolean {
    return this.revision !== null && this.revision !== this.runtime.revision(this.guest);
  }

  /** Throws when the call may not go on. */
  check(): void {
    if (this.signal.aborted) throwError(CANCELLED);
    if (!this.runtime.isAvailable(this.guest)) {
      throw new ToolFailure(CANCELLED.code, 'Browser guest is no longer available.');
    }
    throwError(validateInteractionUrl(this.guest.url()));
    if (this.site !== undefined && !isOfSite(this.guest.url(), this.site)) {
      throw new ToolFailure(
        'document_changed',
        'The page is of another site than the user was asked for. Take a fresh snapshot, and try again.',
      );
    }
    if (this.hasLeft) {
      throw new ToolFailure(
        'document_changed',
        'The page changed after the element was found. Take a fresh snapshot.',
      );
    }
  }

  /** Throws if an element that the agent has read can't be found for longer than a page needs to redraw. */
  checkLost(lost: string): void {
    if (!lost) this.lostSince = null;
    else this.lostSince ??= Date.now();
    if (this.lostSince === null || Date.now() - this.lostSince < LONGEST_DRAWING_MS) return;
    throw new ToolFailure('element_changed', lost);
  }

  /** Looks until the element is as wanted. */
  async find(locator: BrowserLocator | undefined, isReady: Test): Promise<ProbedElement> {
    if (!locator) throw new ToolFailure('invalid_locator', 'Locator is required.');
    throwError(validateLocator(locator));
    let isDisabled = false;
    let takesNoText = false;
    let isMissing = false;
    const reason = () => {
      if (isDisabled) return ' It is disabled.';
      if (takesNoText) return ' It takes no text.';
      if (!isMissing) return '';
      return this.matchCount > 0 ? ' It has no match at this index.' : ' It matches no element.';
    };
    const timeout = () =>
      this.timeout(`Locator was not actionable within ${this.time.totalMs}ms.${reason()}`);
    while (this.time.leftMs > 0) {
      this.check();
      try {
        const { selected } = await this.probe(locator, { leavesField: isDisabled });
        isDisabled = selected?.offered === true && !selected.enabled;
        isMissing = selected === null;
        if (selected && isReady(selected)) {
          this.stayHere();
          return selected;
        }
        // Agents also fill the box around a field, as that of an editor of code.
        takesNoText = selected?.offered === true && !selected.editable;
      } catch (error) {
        if (!isTransientPageExecutionError(error)) {
          throw toolFailure(error, timeout, 'Could not inspect the page.');
        }
      }
      await this.time.pause(this.signal);
    }
    this.check();
    throw timeout();
  }

  /** Right before input: waits until a press would reach the element. */
  async recheck(
    locator: BrowserLocator,
    isActionable: Test,
    flags: Partial<ProbeRequest> = {},
  ): Promise<ProbedElement> {
    this.matchCount = 0;
    let reason = '';
    let { isFound } = flags;
    const failure = () =>
      new ToolFailure(
        'interaction_failed',
        `The target is no longer visible, enabled, editable, or unobscured. ${reason}`.trim(),
      );
    while (this.time.leftMs > 0) {
      this.check();
      const { selected } = await this.probe(locator, { ...flags, isFound }).catch((error) => {
        const timeout = () =>
          reason
            ? failure()
            : this.timeout('The browser action timed out while revalidating its target.');
        throw toolFailure(error, timeout, 'Could not revalidate the target element.');
      });
      if (selected && !selected.obstacle && isActionable(selected)) return selected;
      reason = selected?.obstacle ?? '';
      // While the call waits, the page may show something else in the same element.
      isFound = false;
      await this.time.pause(this.signal);
    }
    this.check();
    throw failure();
  }

  /** What the guarded press met in place of its element, and left alone; empty when it went well. */
  async endPress(): Promise<string> {
    if (this.hasLeft) return '';
    const { runtime, guest, time, signal } = this;
    // The press may have led elsewhere, where nobody knows of it.
    return runtime.inspect(guest, 'endPress', [], time.leftMs, signal).catch(() => '');
  }

  /** Whether the page took the text as pasted into the field with the focus. */
  async paste(text: string): Promise<boolean> {
    this.check();
    const { runtime, guest, time, signal } = this;
    return runtime.inspectMutation(guest, 'paste', { text }, time.leftMs, signal).catch((error) => {
      const timeout = () => this.timeout('The page did not answer to the pasted text in time.');
      throw toolFailure(error, timeout, 'The value could not be inserted.');
    });
  }

  /** What a field holds, if that isn't what was typed into it. */
  async readBack(locator: BrowserLocator, value: string): Promise<string | null> {
    if (this.hasLeft) return null;
    const { runtime, guest, time, signal } = this;
    const request = { ...elementQuery(locator), value, isFound: true };
    return runtime.inspect(guest, 'readBack', [request], time.leftMs, signal).catch(() => null);
  }

  /** As the user's own doing. */
  sendInput = (input: MouseInput | KeyboardInput): Promise<void> =>
    this.send(() => this.guest.sendInput(input), 'Browser input failed.');

  insertText = (text: string): Promise<void> =>
    this.send(() => this.guest.insertText(text), 'The value could not be inserted.');

  timeout(message: string): ToolFailure {
    return new ToolFailure('timeout', withReason(message, this.guest));
  }

  private async probe(
    locator: BrowserLocator,
    flags: Partial<ProbeRequest> = {},
  ): Promise<LocatorProbe> {
    const request = { ...elementQuery(locator), ...flags };
    const { guest, time, signal } = this;
    const probe = await this.runtime.inspect(guest, 'probe', [request], time.leftMs, signal);
    this.matchCount = probe.matchCount;
    if (probe.error) throw new ToolFailure('invalid_locator', probe.error);
    throwError(strictLocatorError(locator, probe.matchCount));
    this.checkLost(probe.lost);
    return probe;
  }

  /** The page answers input only when its own handlers are through, which a dialog holds up. */
  private async send(input: () => Promise<void>, otherwise: string): Promise<void> {
    this.check();
    try {
      await pageInspectionWithTimeout(input(), this.time.leftMs, this.signal);
    } catch (error) {
      const timeout = () =>
        this.timeout('The input went out, but the page did not answer it in time.');
      throw toolFailure(error, timeout, otherwise);
    }
  }
}

const MOST_OF_A_QUESTION = 200;

/** Says so when the page waits for its user, and therefore for nobody else, or answers nobody at all. */
export function withReason(message: string, guest: GuestContents | undefined): string {
  const question = guest?.getDialogText() ?? null;
  if (question !== null) {
    const shown = JSON.stringify(question.slice(0, MOST_OF_A_QUESTION));
    return `${message} The page shows a dialog that waits for the user: ${shown}.`;
  }
  return guest?.isStuck() ? `${message} ${PAGE_IS_STUCK}` : message;
}
