import type { PageOutcome, SelectionRequest, ValueRequest } from '../../contract/page-tools';
import type { PageAction } from './page-action';
import { ToolFailure, toolFailure } from './tool-errors';

export type PageChange =
  | { tool: 'select'; request: Omit<SelectionRequest, 'token' | 'expected'> }
  | { tool: 'setValue'; request: Omit<ValueRequest, 'token'> };

interface Sentences {
  documentChanged: string;
  notApplied: { code: string; message: string };
  timeout: string;
  otherwise: string;
}

/**
 * Changes a field as soon as the page lets it, and at most once; then asks whether the page has kept
 * the change. Answers the values that the field has.
 */
export async function changePage(
  action: PageAction,
  { tool, request }: PageChange,
  sentences: Sentences,
): Promise<string[]> {
  const { runtime, guest, time, signal } = action;
  const revision = runtime.revision(guest);
  const url = guest.url();
  const check = () => {
    action.check();
    if (runtime.revision(guest) === revision && guest.url() === url) return;
    throw new ToolFailure('document_changed', sentences.documentChanged);
  };
  const look = async (pass: Promise<PageOutcome>) => {
    const outcome = await pass;
    action.matchCount = outcome.matchCount;
    if (outcome.status === 'error') throw new ToolFailure(outcome.code, outcome.message);
    action.checkLost(outcome.lost ?? '');
    return outcome;
  };

  try {
    while (time.leftMs > 0) {
      check();
      const changed = await look(
        runtime.inspectMutation(guest, tool, request as never, time.leftMs, signal),
      );
      if (changed.status === 'done') {
        check();
        const expected = { ...request, expected: changed.values, isFound: true } as never;
        const kept = await look(runtime.inspect(guest, tool, [expected], time.leftMs, signal));
        check();
        if (kept.status === 'done') return kept.values;
        throw new ToolFailure(sentences.notApplied.code, sentences.notApplied.message);
      }
      await time.pause(signal);
    }
  } catch (error) {
    throw toolFailure(error, () => action.timeout(sentences.timeout), sentences.otherwise);
  }
  check();
  throw action.timeout(sentences.timeout);
}
