/*
 * Draws the GitHub and Google logos as inline SVGs of equal size. Both are hidden from screen
 * readers, so the element around them must provide the name.
 */
import { siGithub } from 'simple-icons';

/**
 * The paths use a grid of 24 units, which is scaled to 18 pixels.
 */
const size = { viewBox: '0 0 24 24', width: 18, height: 18 };

/**
 * Takes the colour of the surrounding text, whereas the Google logo has fixed colours.
 */
export function GitHubMark() {
  return (
    <svg {...size} aria-hidden="true" fill="currentColor">
      <path d={siGithub.path} />
    </svg>
  );
}

export function GoogleMark() {
  return (
    <svg {...size} aria-hidden="true">
      <path
        fill="#4285f4"
        d="M22.56 12.25c0-.78-.07-1.53-.2-2.25H12v4.26h5.92a5.06 5.06 0 0 1-2.2 3.32v2.77h3.57c2.08-1.92 3.27-4.74 3.27-8.1z"
      />
      <path
        fill="#34a853"
        d="M12 23c2.97 0 5.46-.98 7.28-2.66l-3.57-2.77c-.98.66-2.23 1.06-3.71 1.06-2.86 0-5.29-1.93-6.16-4.53H2.18v2.84A11 11 0 0 0 12 23z"
      />
      <path fill="#fbbc05" d="M5.84 14.1a6.6 6.6 0 0 1 0-4.2V7.07H2.18a11 11 0 0 0 0 9.87z" />
      <path
        fill="#ea4335"
        d="M12 5.38c1.62 0 3.06.56 4.21 1.64l3.15-3.15A11 11 0 0 0 2.18 7.07l3.66 2.84C6.71 7.3 9.14 5.38 12 5.38z"
      />
    </svg>
  );
}
