import { toast } from './toaster';

const SOON_MS = 1000;

/** Waits for a request, and shows a message while it takes longer than expected. */
export async function showMessageIfSlow<Answer>(
  text: string,
  request: Promise<Answer>,
  afterMs = SOON_MS,
): Promise<Answer> {
  let notice: string | number | undefined;
  const timer = setTimeout(() => {
    notice = toast.loading(text);
  }, afterMs);
  try {
    return await request;
  } finally {
    clearTimeout(timer);
    if (notice !== undefined) toast.dismiss(notice);
  }
}
