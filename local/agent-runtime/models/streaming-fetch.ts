import { createStreamThatDropsUnknownEvents } from './known-events-filter';
import { ProviderFailure } from './provider-failure';
import type { ProviderName } from './providers';

/**
 * Creates a `fetch` function for streamed answers. It throws an error if nothing arrives for too long, or if the
 * response isn't a stream, such as the login page of a Wi-Fi network. Events that the provider's client library doesn't
 * know are removed.
 */
export function createStreamingFetch(provider: ProviderName, maxSilenceMs: number): typeof fetch {
  return async (input, init) => {
    const silence = new AbortController();
    const abortForSilence = () => silence.abort(new ProviderFailure('silent'));
    let timer = setTimeout(abortForSilence, maxSilenceMs).unref();
    const restartTimer = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        clearTimeout(timer);
        timer = setTimeout(abortForSilence, maxSilenceMs).unref();
        controller.enqueue(chunk);
      },
      flush: () => clearTimeout(timer),
    });

    const signals = init?.signal ? [silence.signal, init.signal] : [silence.signal];
    try {
      const response = await fetch(input, { ...init, signal: AbortSignal.any(signals) });
      const type = response.headers.get('content-type') ?? '';
      if (response.ok && /html|json/.test(type)) {
        await response.body?.cancel();
        throw new ProviderFailure('foreign', { status: response.status });
      }
      if (!response.body) return response;
      const events = response.body
        .pipeThrough(restartTimer)
        .pipeThrough(new TextDecoderStream())
        .pipeThrough(createStreamThatDropsUnknownEvents(provider))
        .pipeThrough(new TextEncoderStream());
      return new Response(events, response);
    } catch (error) {
      clearTimeout(timer);
      throw silence.signal.aborted ? silence.signal.reason : error;
    }
  };
}
