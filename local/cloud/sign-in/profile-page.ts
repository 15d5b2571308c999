/*
 * Renders the HTML pages that a user sees in the browser during a sign-in. The choice page is a
 * single form in which each button submits its own `profile` value, so one click both chooses and
 * confirms. “Cancel” submits an empty value, which matches no profile. The same page serves
 * linking, where the provider to link changes the title and the text.
 */
import { html } from 'hono/html';
import { renderHtmlPage } from '../service-page';
import type { LoginProvider, Profile } from './accounts';

export interface ProfileChoice {
  profile: Profile;
  name: string;
  email: string;
}

const PROVIDER_NAMES: Record<LoginProvider, string> = { github: 'GitHub', google: 'Google' };

/** The hues of the two profiles' avatars, which are the same as in the application. */
const AVATAR_HUES: Record<Profile, number> = { host: 340, collaborator: 95 };

/**
 * This is built with `html` so that it is inserted into each button as markup. A plain string
 * would be escaped and shown as text.
 */
const ARROW = html`<svg width="16" height="16" viewBox="0 0 24 24" fill="none" stroke="currentColor"
  stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">
  <path d="M5 12h14m-7-7 7 7-7 7" />
</svg>`;

/**
 * The page on which the user chooses a profile, or confirms another login method. The sign-in continues only after a
 * click.
 */
export const renderProfileChoicePage = (
  formUrl: string,
  choices: ProfileChoice[],
  providerToLink: LoginProvider | null,
) =>
  renderHtmlPage(
    providerToLink ? `Connect ${PROVIDER_NAMES[providerToLink]}` : 'Choose a profile',
    html`<p>${
      providerToLink
        ? `You can then also sign in to this account with ${PROVIDER_NAMES[providerToLink]}.`
        : 'Choose “Host” for your own work. Use “Collaborator” as a second person to try out working together. Both profiles exist only on this computer.'
    }</p>
      <form method="post" action="${formUrl}">
        ${choices.map(
          ({
            profile,
            name,
            email,
          }) => html`<button class="profile" name="profile" value="${profile}">
            <i class="initials" style="--hue: ${AVATAR_HUES[profile]}" aria-hidden="true"
              >${name.slice(0, 2).toUpperCase()}</i
            >
            <span><b class="name">${name}</b><small class="email">${email}</small></span>
            ${ARROW}
          </button>`,
        )}
        <button class="cancel" name="profile" value="">Cancel</button>
      </form>`,
  );

/**
 * This page has no form, because an expired sign-in can't be continued here. The user has to start
 * again in the application.
 */
export const renderExpiredSignInPage = () =>
  renderHtmlPage(
    'This sign-in has expired',
    html`<p>Return to Vostrel and sign in again. You can close this page.</p>`,
  );
