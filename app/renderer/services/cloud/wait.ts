import { withAbortSignal } from '../../../../base/common/deadline';

/** Waits for the given time. If the signal is aborted before that, rejects immediately with its reason. */
export async function wait(milliseconds: number, signal?: AbortSignal): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const startTimer = () =>
    new Promise<void>((resolve) => {
      timer = setTimeout(resolve, milliseconds);
    });
  try {
    await withAbortSignal(startTimer, signal);
  } finally {
    clearTimeout(timer);
  }
}
