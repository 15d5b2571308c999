/*
 * Provides the HTTP routes that report the user's model access and choose a model automatically.
 * Credentials arrive in the headers of each request and aren't kept here, while the enabled models
 * and the last selection come from the services passed in. For a choice, the catalog is narrowed
 * to accessible and then to enabled models, chooseModel picks one, and the pick is refused if it
 * depends on an outdated subscription check.
 */
import { randomUUID } from 'node:crypto';
import type { Context } from 'hono';
import { z } from 'zod';
import { readBody } from '../request-body';
import { type CloudEnvironment, CloudError, type CloudServiceModule } from '../service-module';
import { type DesktopCredentials, readDesktopCredentials } from './desktop-credentials';
import { type ModelSelection, modelSelectionSchema } from './model-catalog';
import {
  CLASSIFIER,
  chooseModel,
  listAccessibleEnabledModels,
  listAccessibleModels,
} from './model-routing';
import {
  getCredentialStatus,
  getModelProvidersAndCatalog,
  needsSubscriptionCheck,
} from './provider-configuration';

const availabilityBody = z.object({ current_selection: modelSelectionSchema });
/**
 * The elements of attachment_filenames can have any type, because only their number is used.
 */
const choiceBody = availabilityBody.extend({
  conversation_id: z.string().nullish(),
  prompt: z.string(),
  classifier: z.string().nullish(),
  attachment_filenames: z.array(z.unknown()).nullish(),
});

/**
 * Serves both as the detail of an availability answer and as the error message of a failed choice.
 */
const NOTHING_ELIGIBLE = 'Auto has no eligible model. Check model access in Settings.';

const NO_PROVIDER = 'To use Auto, connect a model provider in Settings.';

const OLD_SUBSCRIPTION_CHECK =
  'Vostrel could not check your ChatGPT plan. Send your prompt again, or choose a model instead of Auto.';

export interface ModelServices {
  enabledModels(accountId: string): string[];
  /**
   * Returns the model that was last chosen in a conversation. Returns null for a new conversation, and for one in which
   * the account doesn't take part.
   */
  lastSelection(accountId: string, conversationId: string): ModelSelection | null;
}

/**
 * Separates two situations: without access to any model, the request fails here with 404. If
 * models are accessible but none is enabled, this check passes and the routes handle the empty
 * list themselves.
 */
function readRoutingCredentials(c: Context<CloudEnvironment>): DesktopCredentials {
  const credentials = readDesktopCredentials(c);
  if (listAccessibleModels(credentials).length === 0) {
    throw new CloudError(404, 'auto_routing_disabled', NO_PROVIDER);
  }
  return credentials;
}

/** Lists the models, shows which ones the user's credentials can access, and chooses one for a prompt. */
export function createModelModule({
  enabledModels,
  lastSelection,
}: ModelServices): CloudServiceModule {
  return {
    name: 'models',
    routes(app) {
      app.get('/config/credentials/providers', (c) =>
        c.json(getModelProvidersAndCatalog(readDesktopCredentials(c))),
      );
      app.get('/config/credentials/readiness', (c) =>
        c.json(getCredentialStatus(readDesktopCredentials(c))),
      );
      // Both paths return what the request's own header says about the computer, or the empty
      // default if the header is missing or invalid. Nothing is detected on this side.
      app.on(
        ['GET', 'POST'],
        ['/config/credentials/machine/detect', '/config/credentials/machine/recheck'],
        (c) => c.json(readDesktopCredentials(c).machine),
      );

      app.post('/config/model-routing/local-availability', (c) => {
        // The parsed value isn't used, since the answer doesn't depend on the current selection.
        readBody(c, availabilityBody);
        const enabled = new Set(enabledModels(c.get('caller').userId));
        const eligible = listAccessibleEnabledModels(readRoutingCredentials(c), enabled);
        // An empty list is a normal answer here, with a detail that explains it, whereas the
        // choice route fails with 409.
        const available = eligible.length > 0;
        const detail = available ? null : NOTHING_ELIGIBLE;
        return c.json({
          available,
          funding_kind: available ? 'personal' : null,
          eligible_model_ids: eligible.map((model) => model.id),
          classifier_options: [{ id: CLASSIFIER, available, detail }],
          detail,
        });
      });

      app.post('/config/model-routing/local-choice', (c) => {
        const body = readBody(c, choiceBody);
        // A missing, null or empty classifier is accepted and means the only one there is.
        if (body.classifier && body.classifier !== CLASSIFIER) {
          throw new CloudError(
            422,
            'unknown_classifier',
            'Vostrel can’t choose a model automatically. Choose one yourself.',
          );
        }
        const { userId } = c.get('caller');
        const credentials = readRoutingCredentials(c);
        const eligible = listAccessibleEnabledModels(credentials, new Set(enabledModels(userId)));
        // Attachments matter only by their number: a single one makes even “What is in this
        // picture?” count as work. The last selection is null without a conversation id and also
        // if the account doesn't take part, and both cases are routed as a new chat.
        const prompt = {
          text: body.prompt,
          attachments: body.attachment_filenames?.length ?? 0,
          current: body.current_selection,
          last: body.conversation_id ? lastSelection(userId, body.conversation_id) : null,
        };
        const choice = chooseModel(prompt, eligible);
        // chooseModel returns null only if the eligible list is empty, because it falls back to
        // other providers when the preferred one has no models.
        if (!choice) throw new CloudError(409, 'no_eligible_model', NOTHING_ELIGIBLE);
        const { model, category, effort } = choice;
        // Comes after the choice because it concerns the chosen model, so an old check doesn't
        // block a choice that doesn't need it.
        if (needsSubscriptionCheck(model, credentials, Date.now())) {
          throw new CloudError(409, 'subscription_check_expired', OLD_SUBSCRIPTION_CHECK, true);
        }
        // Only Anthropic models run with “claude”; OpenAI and OpenRouter models both get “codex”.
        // The effort can be null, for example when a chat continues whose last selection had none.
        // The decision id is new for each answer, even if the same request is repeated.
        return c.json({
          model_selection: { provider: model.provider, model_id: model.id, effort },
          coding_executor: model.provider === 'anthropic' ? 'claude' : 'codex',
          effort_level: effort,
          category,
          confidence: null,
          funding_kind: 'personal',
          funding_preference: 'personal',
          billing_basis: 'personal_credential',
          paid_price_comparison: null,
          credential_provider: model.provider,
          eligible_model_ids: eligible.map(({ id }) => id),
          routing_classifier: CLASSIFIER,
          decision_id: `route_${randomUUID()}`,
        });
      });
    },
  };
}
