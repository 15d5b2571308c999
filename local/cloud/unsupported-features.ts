/*
 * Answers requests for cloud sandboxes, Word previews and voice input with fixed responses, so
 * that a client gets a reason it can show. Requests about the handoff of a particular conversation
 * first have to pass the participant check.
 */
import { requireParticipant } from './request-checks';
import { type CloudContext, CloudError, type CloudServiceModule } from './service-module';

const NO_SANDBOX = 'Cloud sandboxes are not available. This chat stays on the host’s computer.';

/** Responds to requests for features that a local service can't offer, with an explanation. */
export function createUnsupportedFeatureResponses(context: CloudContext): CloudServiceModule {
  return {
    name: 'not-offered',
    routes(app) {
      app.get('/runtime-handoff/readiness', (c) =>
        c.json({
          ready: false,
          worker_ready: false,
          protocol_version: 3,
          strict_actor_placement: true,
          requires_user_auth: false,
          repairing: false,
          managed_forge_handoff: false,
          reason: NO_SANDBOX,
        }),
      );
      // Must be registered before the wildcard route below, which also matches `/status`. Hono
      // runs handlers in the order of registration, so the client would otherwise get a 409
      // instead of the phase `idle`.
      app.get('/runtime-handoff/:id/status', (c) => {
        const { id } = requireParticipant(context, c);
        return c.json({ conversation_id: id, phase: 'idle' });
      });
      app.all('/runtime-handoff/:id/*', (c) => {
        // Comes before the refusal, so that an error from this check takes precedence over the
        // 409.
        requireParticipant(context, c);
        throw new CloudError(409, 'cloud_runtime_unavailable', NO_SANDBOX);
      });

      app.post('/chat/document-previews/word', () => {
        throw new CloudError(
          501,
          'word_preview_unavailable',
          'Vostrel cannot preview Word documents. Open the file in another application.',
        );
      });
      app.post('/audio/transcribe', () => {
        throw new CloudError(
          501,
          'transcription_unavailable',
          'Voice input is not available. Type your message instead.',
        );
      });
    },
  };
}
