/*
 * Waits until a page meets one condition: its address matches a pattern, it reaches a load state,
 * or an element reaches a state. Each kind of wait validates its own parameters and then hands a
 * check to `poll`, which repeats it until it succeeds, fails for good, runs out of time or is
 * cancelled. The checks share a `Watch`, in which they record what they last saw, so that a failed
 * wait can also report it. Expected failures travel as `ToolFailure` and become results in
 * `waitForToolTarget`; other errors are thrown on to the caller.
 */
import {
  type BrowserWaitForParams,
  type BrowserWaitForResult,
  BrowserWaitCondition as Condition,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { type BrowserError, emptyBrowserError } from '../../contract/browser-url';
import type { LocatorProbe } from '../../contract/page-tools';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import { ActionTimeLimit, clampActionTimeout } from './action-time';
import { enumContractValue, LOAD_STATES, WAIT_CONDITIONS } from './enum-values';
import {
  createElementQuery,
  isElementWaitCondition,
  strictLocatorError,
  validateLocator,
} from './locators';
import { startNetworkTracker } from './network-tracker';
import { PageAction } from './page-action';
import type { BrowserPageRuntime } from './page-runtime';
import {
  CANCELLED_ERROR,
  isTransientPageExecutionError,
  ToolFailure,
  toToolFailure,
} from './tool-errors';
import { type ToolTargets, validateInteractionUrl } from './tool-targets';
import { urlMatchesPattern } from './url-pattern';

/**
 * The network must have been quiet for this long without a break before a page counts as idle.
 */
const NETWORK_IDLE_MS = 500;

type ConditionName = (typeof WAIT_CONDITIONS)[number];

/** A running call of the wait tool, with the last state of the page that it has seen. */
interface Watch {
  action: PageAction;
  params: BrowserWaitForParams;
  /** The address of the page when the wait started. */
  startUrl: string;
  /**
   * Sent to the agent on success and on failure, so each check updates it before it returns or
   * throws.
   */
  observed: string;
}

/**
 * Conditions without an entry here are rejected by `waitForElement`. With an index, a condition
 * concerns only the selected element; without one, `detached` and `hidden` concern all matches.
 */
const isSatisfied: Partial<
  Record<ConditionName, (probe: LocatorProbe, hasIndex: boolean) => boolean>
> = {
  attached: ({ selected }) => selected !== null,
  // If there are 3 matches but the index selects none of them, this is met. Without an index, the
  // same 3 matches mean it isn't met.
  detached: ({ selected, matchCount }, hasIndex) =>
    hasIndex ? selected === null : matchCount === 0,
  visible: ({ selected }) => selected?.visible === true,
  // An element that doesn't exist counts as hidden, both with and without an index.
  hidden: ({ selected, visibleCount }, hasIndex) => (hasIndex ? !selected?.visible : !visibleCount),
  enabled: ({ selected }) => selected?.enabled === true,
  // Unlike `hidden`, this requires that the element exists.
  disabled: ({ selected }) => selected !== null && !selected.enabled,
};

/** Implements the tool with which agents wait until a page has reached a certain state. */
export class PageWaits {
  constructor(
    private readonly targets: ToolTargets,
    private readonly runtime: BrowserPageRuntime,
  ) {}

  async waitForToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserWaitForParams,
    signal: AbortSignal,
  ): Promise<BrowserWaitForResult> {
    // Runs before the time limit is created, so the time that it takes isn't deducted from the
    // wait.
    const prepared = await this.targets.prepareInteraction(workspace, params, signal);
    // `satisfied` equals `success`: a wait that runs out of time is reported as an error, not as a
    // success with an unmet condition.
    const createResult = (error: BrowserError | null, observed = ''): BrowserWaitForResult => ({
      success: error === null,
      satisfied: error === null,
      error: error ?? emptyBrowserError(),
      state: this.targets.stateOf(workspace, prepared.tab),
      condition: params.condition,
      observed,
    });
    if (prepared.error) return createResult(prepared.error);
    if (signal.aborted) return createResult(CANCELLED_ERROR);
    const time = new ActionTimeLimit(clampActionTimeout(params.timeoutMs));
    const action = new PageAction(this.runtime, prepared.guest, time, signal);
    const watch: Watch = { action, params, startUrl: prepared.url, observed: '' };
    try {
      if (params.condition === Condition.BROWSER_WAIT_CONDITION_URL) await waitForUrl(watch);
      else if (params.condition === Condition.BROWSER_WAIT_CONDITION_LOAD) await waitForLoad(watch);
      else await waitForElement(watch);
      return createResult(null, watch.observed);
    } catch (error) {
      if (!(error instanceof ToolFailure)) throw error;
      return createResult({ code: error.code, message: error.message }, watch.observed);
    }
  }
}

/**
 * Calls `check` repeatedly until it returns true. Throws an error if the time limit is reached or the call is canceled.
 */
async function poll(watch: Watch, label: string, check: () => Promise<boolean> | boolean) {
  const { action } = watch;
  const { guest, time, signal } = action;
  const createTimeoutError = () =>
    action.timeout(`${label} condition was not satisfied within ${time.totalMs}ms.`);
  while (time.leftMs > 0) {
    if (signal.aborted) throw new ToolFailure(CANCELLED_ERROR.code, CANCELLED_ERROR.message);
    // Falls back to the starting address while the guest reports an empty one.
    const url = guest.url() || watch.startUrl;
    // The address is validated in each round, because the page can navigate while the wait is
    // running.
    const error = validateInteractionUrl(url);
    if (error) {
      // Remember the address, so that the error for the agent can include it.
      watch.observed = url;
      throw new ToolFailure(error.code, error.message);
    }
    try {
      if (await check()) return;
    } catch (error) {
      // A `ToolFailure` from the check is final and ends the wait at once. A transient error only
      // counts as "not yet", and the check runs again after the pause.
      if (error instanceof ToolFailure) throw error;
      if (!isTransientPageExecutionError(error)) {
        watch.observed = guest.url();
        throw toToolFailure(error, createTimeoutError, 'Could not inspect the page.');
      }
    }
    await time.pause(signal);
  }
  // The call may have been cancelled during the last check or pause. Cancellation takes precedence
  // over the timeout.
  if (signal.aborted) throw new ToolFailure(CANCELLED_ERROR.code, CANCELLED_ERROR.message);
  throw createTimeoutError();
}

/**
 * Waits until the page's URL matches the pattern. If the pattern is only a path, throws an error when the page leaves
 * its origin.
 */
async function waitForUrl(watch: Watch): Promise<void> {
  const pattern = watch.params.urlPattern.trim();
  if (!pattern) {
    throw new ToolFailure('invalid_condition', 'url_pattern is required for a URL wait.');
  }
  const { origin } = new URL(watch.startUrl);
  watch.observed = watch.startUrl;
  await poll(watch, 'URL', () => {
    const url = watch.action.guest.url();
    watch.observed = url;
    // Tested before the pattern, so a path such as "/done" can't be satisfied by the same path on
    // another origin. Patterns that don't start with a slash skip this test.
    if (pattern.startsWith('/') && new URL(url).origin !== origin) {
      throw new ToolFailure(
        'url_origin_changed',
        `Path-only URL wait left its starting origin (${origin}); use an absolute URL pattern for intentional cross-origin navigation.`,
      );
    }
    return urlMatchesPattern(url, pattern);
  });
}

/**
 * Waits until the page has reached the requested load state. For "networkidle", there must also have been no network
 * activity for a while.
 */
async function waitForLoad(watch: Watch): Promise<void> {
  const { runtime, guest, time, signal } = watch.action;
  const loadState = enumContractValue(LOAD_STATES, watch.params.loadState);
  if (!loadState) {
    throw new ToolFailure(
      'invalid_condition',
      'load_state must be domcontentloaded, load, or networkidle.',
    );
  }
  // Tracking starts before the first check, so that activity between checks is noticed too.
  const tracker = loadState === 'networkidle' ? await startNetworkTracker(guest) : null;
  if (loadState === 'networkidle' && !tracker) {
    throw new ToolFailure(
      'network_tracking_unavailable',
      'Network-idle verification requires an available browser debugging session.',
    );
  }
  // The last known number of loaded resources, and the time since which the network has been idle.
  let stable = { resources: -1, since: Date.now() };
  // Returns whether the quiet period is over. A changed resource count or a running request
  // restarts it, and since the count starts at -1, the first call starts it as well. For example,
  // if the count is 12 at 0 ms and stays so, but the last activity was at 200 ms, the page is idle
  // from 700 ms.
  const isNetworkIdle = (resources: number) => {
    if (!tracker) return true;
    if (resources !== stable.resources || tracker.inFlight.size > 0) {
      stable = { resources, since: Date.now() };
    }
    // Also covers requests that started and finished between two checks, which `inFlight` no
    // longer shows.
    stable.since = Math.max(stable.since, tracker.lastActivityAt());
    return Date.now() - stable.since >= NETWORK_IDLE_MS;
  };
  try {
    await poll(watch, 'Load', async () => {
      const page = await runtime.inspect(guest, 'readiness', [], time.leftMs, signal);
      watch.observed = page.readyState;
      // Any state after "loading" is enough, so a page that is already complete passes too.
      if (loadState === 'domcontentloaded') return page.readyState !== 'loading';
      // The order matters: the idle test runs only once the page is complete and no longer
      // loading, so the quiet period can't begin earlier.
      if (page.readyState !== 'complete' || guest.isLoading() || !isNetworkIdle(page.resources)) {
        return false;
      }
      // Reports "networkidle" instead of "complete", which alone wouldn't show that the network
      // was idle.
      if (tracker) watch.observed = loadState;
      return true;
    });
  } finally {
    // Runs on timeout and cancellation too, so the tracker doesn't outlive the wait.
    tracker?.dispose();
  }
}

/** Waits until the locator's element meets the condition, for example until it is visible. */
async function waitForElement(watch: Watch): Promise<void> {
  const { runtime, guest, time, signal } = watch.action;
  const { condition, locator } = watch.params;
  const name = enumContractValue(WAIT_CONDITIONS, condition);
  const isConditionMet = name && isSatisfied[name];
  // Both tests are needed: the second also excludes conditions that have a name but no entry in
  // `isSatisfied`.
  if (!isElementWaitCondition(condition) || !isConditionMet) {
    throw new ToolFailure('invalid_condition', 'Unsupported wait condition.');
  }
  if (!locator) throw new ToolFailure('invalid_locator', 'Locator is required.');
  const invalid = validateLocator(locator);
  if (invalid) throw new ToolFailure(invalid.code, invalid.message);
  // Several matches are acceptable for these two, because without an index they are judged by the
  // number of all or of visible matches.
  const allowsSeveral = name === 'hidden' || name === 'detached';
  const isToCome = name === 'visible' || name === 'attached';
  const request = { ...createElementQuery(locator), isToCome, isWatched: true };
  const hasIndex = locator.index !== undefined;
  // Reported if the wait ends before any probe has returned.
  watch.observed = '0 matches';
  await poll(watch, name, async () => {
    const probe = await runtime.inspect(guest, 'probe', [request], time.leftMs, signal);
    if (probe.error) throw new ToolFailure('invalid_locator', probe.error);
    watch.observed = `${probe.matchCount} matches`;
    // Repeated for each probe, because matches can be added while waiting. The count is recorded
    // first, so the agent sees it along with the error.
    const ambiguityError = allowsSeveral ? null : strictLocatorError(locator, probe.matchCount);
    if (ambiguityError) throw new ToolFailure(ambiguityError.code, ambiguityError.message);
    return isConditionMet(probe, hasIndex);
  });
}
