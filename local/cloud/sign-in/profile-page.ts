import { html } from 'hono/html';
import { servicePage } from '../service-page';
import type { LoginProvider, Profile } from './accounts';

export interface ProfileChoice {
  profile: Profile;
  name: string;
  email: string;
}

const PROVIDER_NAMES: Record<LoginProvider, string> = { github: 'GitHub', google: 'Google' };

/** Where one picks who to be, or confirms a further login method; nothing happens without a click. */
export const profilePage = (
  action: string,
  choices: ProfileChoice[],
  linking: LoginProvider | null,
) =>
  servicePage(
    linking ? `Connect ${PROVIDER_NAMES[linking]}` : 'Who is signing in?',
    html`<p>${
      linking
        ? 'You can then sign in to this account with it, too.'
        : 'Both profiles live on this computer. Sign in to a second window as the other one to work together.'
    }</p>
      <form method="post" action="${action}">
        ${choices.map(
          ({
            profile,
            name,
            email,
          }) => html`<button class="profile" name="profile" value="${profile}">
            <span class="initial" aria-hidden="true">${name.slice(0, 1)}</span>
            <span class="name">${name}</span><span class="email">${email}</span>
          </button>`,
        )}
        <button class="cancel" name="profile" value="">Cancel</button>
      </form>`,
  );

export const expiredPage = () =>
  servicePage(
    'This sign-in has ended',
    html`<p>Return to Vostrel and choose “Sign in” again. You can close this page.</p>`,
  );
