import { toast } from './toaster';

const SOON_MS = 1000;

/** Says what goes on where nothing else on screen does, unless it is over soon. */
export async function tellIfLate<Answer>(
  text: string,
  answer: Promise<Answer>,
  afterMs = SOON_MS,
): Promise<Answer> {
  let notice: string | number | undefined;
  const timer = setTimeout(() => {
    notice = toast.loading(text);
  }, afterMs);
  try {
    return await answer;
  } finally {
    clearTimeout(timer);
    if (notice !== undefined) toast.dismiss(notice);
  }
}
