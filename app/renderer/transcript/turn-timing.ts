/** Logs to the console how long a turn takes, from the click on "Send" to its end. */

interface TurnTiming {
  /**
   * The times of an entry must come from the same clock, because `between` subtracts them from
   * each other.
   */
  clickMs: number;
  startMs?: number;
  renderedMs?: number;
  /**
   * A finished entry stays in the map, so that another click with the same ID can't start the turn
   * again.
   */
  done: boolean;
}

const MAX_ENTRIES = 100;

/**
 * A Map iterates in insertion order, which `recordTurnSendClick` uses to find the oldest entry.
 */
const turnTimingEntries = new Map<string, TurnTiming>();

/** Returns the milliseconds since the page was opened. */
const now = () => performance.now();

function log(event: string, commandId: string, time: number, durations = {}): void {
  const payload = { event, command_id: commandId, client_monotonic_ms: time, ...durations };
  console.info(`[chat-turn-timing] ${JSON.stringify(payload, null, 2)}`);
}

/**
 * Treats a finished turn like an unknown one, so the recorders ignore steps that arrive after the
 * end.
 */
const findUnfinished = (commandId: string) => {
  const entry = turnTimingEntries.get(commandId);
  return entry?.done ? undefined : entry;
};

/**
 * Gives null if a step is missing or the steps came in reverse order, so no negative duration is
 * logged.
 */
const between = (from: number | undefined, to: number | undefined) =>
  from === undefined || to === undefined || to < from ? null : Math.round(to - from);

export function recordTurnSendClick(commandId: string, clickMs: number): void {
  // The first click counts. NaN and infinite times are refused, because every later duration would
  // build on them.
  if (!Number.isFinite(clickMs) || turnTimingEntries.has(commandId)) return;
  const [oldest] = turnTimingEntries.keys();
  // At 100 entries, the one inserted first makes room, even if its turn is still running. The
  // later steps of that turn are then no longer logged.
  if (turnTimingEntries.size >= MAX_ENTRIES && oldest) turnTimingEntries.delete(oldest);
  turnTimingEntries.set(commandId, { clickMs, done: false });
  log('send_click', commandId, clickMs);
}

export function recordTurnObservedStart(commandId: string, time = now()): void {
  const entry = findUnfinished(commandId);
  if (!entry || entry.startMs !== undefined) return;
  entry.startMs = time;
  log('observed_agent_start', commandId, time);
}

export function recordTurnFirstRender(commandId: string, time = now()): void {
  const entry = findUnfinished(commandId);
  if (!entry || entry.renderedMs !== undefined) return;
  entry.renderedMs = time;
  log('first_rendered_content_approx', commandId, time);
}

export function recordTurnCompletion(commandId: string, time = now()): void {
  const entry = findUnfinished(commandId);
  if (!entry) return;
  // From here on, `findUnfinished` hides the entry, so "failed" after "processed" logs nothing.
  entry.done = true;
  const { clickMs, startMs, renderedMs } = entry;
  log('observed_completion', commandId, time, {
    click_to_observed_start_ms: between(clickMs, startMs),
    observed_start_to_first_rendered_approx_ms: between(startMs, renderedMs),
    first_rendered_approx_to_observed_completion_ms: between(renderedMs, time),
  });
}

const ENDED: ReadonlySet<string> = new Set(['processed', 'interrupted', 'canceled', 'failed']);

/**
 * States other than "processing" and those in `ENDED` are ignored.
 */
export function recordTurnCommandState(commandId: string, state: string, time = now()): void {
  if (state === 'processing') recordTurnObservedStart(commandId, time);
  else if (ENDED.has(state)) recordTurnCompletion(commandId, time);
}
