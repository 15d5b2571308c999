import { createUnknownEventFilter } from './known-events-filter';
import { ProviderFailure } from './provider-failure';
import type { ProviderName } from './providers';

/**
 * For streamed answers: like `fetch`, but it ends when nothing comes for too long, and when what comes is
 * no stream, as from a sign-in page that stands before the network. Of the events it hands on those that
 * the provider's client knows.
 */
export function createStreamingFetch(provider: ProviderName, longestSilenceMs: number): typeof fetch {
  return async (input, init) => {
    const silence = new AbortController();
    const fallSilent = () => silence.abort(new ProviderFailure('silent'));
    let timer = setTimeout(fallSilent, longestSilenceMs).unref();
    const signal = AbortSignal.any([silence.signal, ...(init?.signal ? [init.signal] : [])]);
    try {
      const response = await fetch(input, { ...init, signal });
      const type = response.headers.get('content-type') ?? '';
      if (response.ok && /html|json/.test(type)) {
        await response.body?.cancel();
        throw new ProviderFailure('foreign', { status: response.status });
      }
      if (!response.body) return response;
      const watched = response.body.pipeThrough(
        new TransformStream<Uint8Array, Uint8Array>({
          transform(chunk, controller) {
            clearTimeout(timer);
            timer = setTimeout(fallSilent, longestSilenceMs).unref();
            controller.enqueue(chunk);
          },
          flush: () => clearTimeout(timer),
        }),
      );
      const events = watched
        .pipeThrough(new TextDecoderStream())
        .pipeThrough(createUnknownEventFilter(provider))
        .pipeThrough(new TextEncoderStream());
      return new Response(events, response);
    } catch (error) {
      clearTimeout(timer);
      throw silence.signal.aborted ? silence.signal.reason : error;
    }
  };
}
