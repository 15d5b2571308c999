import { toast } from '../../kit';

const SOON_MS = 1000;

/** The host decides about some changes of others: whoever waits for that learns why. */
export async function whileHostIsAsked<Answer>(answer: Promise<Answer>): Promise<Answer> {
  let notice: string | number | undefined;
  const timer = setTimeout(() => {
    notice = toast.loading('The host is asked to allow this.');
  }, SOON_MS);
  try {
    return await answer;
  } finally {
    clearTimeout(timer);
    if (notice !== undefined) toast.dismiss(notice);
  }
}
