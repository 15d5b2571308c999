import { Drama } from 'lucide-react';
import { type CSSProperties, type ReactNode, useId } from 'react';
import { siClaude, siGithub, siGooglegemini, siOpenrouter } from 'simple-icons';

export type LogoProps = { size?: number | string; className?: string; style?: CSSProperties };

export const brandColors = {
  claude: '#D97757',
  geminiStart: '#4796E3',
  geminiMid: '#9168C0',
  geminiEnd: '#D96570',
};

export function logoSvgFrame({ size = 16, className, style }: LogoProps) {
  return {
    width: size,
    height: size,
    viewBox: '0 0 24 24',
    className,
    style: { flexShrink: 0, ...style },
  };
}

/** The frame of a logo. It is hidden from screen readers, because the name is always next to it. */
function Mark({
  children,
  viewBox,
  ...props
}: LogoProps & { children: ReactNode; viewBox?: string }) {
  const frame = logoSvgFrame(props);
  return (
    <svg {...frame} viewBox={viewBox ?? frame.viewBox} aria-hidden="true">
      {children}
    </svg>
  );
}

export function ClaudeLogo(props: LogoProps) {
  return (
    <Mark {...props}>
      <path fill={brandColors.claude} d={siClaude.path} />
    </Mark>
  );
}

export function GitHubLogo({ color = 'currentColor', ...props }: LogoProps & { color?: string }) {
  return (
    <Mark {...props}>
      <path fill={color} d={siGithub.path} />
    </Mark>
  );
}

export function GeminiLogo(props: LogoProps) {
  const gradient = useId();
  return (
    <Mark {...props}>
      <linearGradient id={gradient} x1="0" y1="1" x2="1" y2="0">
        <stop offset="0%" stopColor={brandColors.geminiStart} />
        <stop offset="50%" stopColor={brandColors.geminiMid} />
        <stop offset="100%" stopColor={brandColors.geminiEnd} />
      </linearGradient>
      <path fill={`url(#${gradient})`} d={siGooglegemini.path} />
    </Mark>
  );
}

export function OpenAILogo(props: LogoProps) {
  return (
    <Mark {...props}>
      <path
        fill="none"
        stroke="currentColor"
        strokeLinejoin="round"
        strokeWidth="1.7"
        d="M15.1 13.79V5.6A4.4 4.4 0 0 0 6.4 6.4M12 15.58l7.09-4.1a4.4 4.4 0 0 0-5.04-7.13M8.9 13.79l7.09 4.09a4.4 4.4 0 0 0 3.66-7.93M8.9 10.21v8.19a4.4 4.4 0 0 0 8.7-.8M12 8.42l-7.09 4.1a4.4 4.4 0 0 0 5.04 7.13M15.1 10.21 8.01 6.12a4.4 4.4 0 0 0-3.66 7.93"
      />
    </Mark>
  );
}

export function OpenRouterLogo(props: LogoProps) {
  return (
    <Mark {...props} viewBox="0 0 1024 730">
      {/* Scales a drawing of 24 by 24 units to the full width, and centers it vertically. */}
      <path
        // Uses a lighter color on a dark background, because the contrast of the brand color would be too low there.
        fill="light-dark(#7624F4, #A17BF7)"
        transform="translate(0 365) scale(42.667) translate(0 -12)"
        d={siOpenrouter.path}
      />
    </Mark>
  );
}

export function GoogleLogo(props: LogoProps) {
  return (
    <Mark {...props}>
      <path
        fill="#4285F4"
        d="M22.56 12.25c0-.78-.07-1.53-.2-2.25H12v4.26h5.92a5.06 5.06 0 0 1-2.2 3.32v2.77h3.57c2.08-1.92 3.27-4.74 3.27-8.1z"
      />
      <path
        fill="#34A853"
        d="M12 23c2.97 0 5.46-.98 7.28-2.66l-3.57-2.77c-.98.66-2.23 1.06-3.71 1.06-2.86 0-5.29-1.93-6.16-4.53H2.18v2.84A11 11 0 0 0 12 23z"
      />
      <path fill="#FBBC05" d="M5.84 14.1a6.6 6.6 0 0 1 0-4.2V7.07H2.18a11 11 0 0 0 0 9.86z" />
      <path
        fill="#EA4335"
        d="M12 5.38c1.62 0 3.06.56 4.21 1.64l3.15-3.15A11 11 0 0 0 2.18 7.07L5.84 9.9C6.71 7.31 9.14 5.38 12 5.38z"
      />
    </Mark>
  );
}

/** The icon of the built-in rehearsal model, which only simulates an AI. */
const RehearsalMark = ({ size = 16 }: LogoProps) => (
  <Drama size={size} strokeWidth={1.75} aria-hidden="true" />
);

const providerMarks = new Map<string, (props: LogoProps) => ReactNode>([
  ['anthropic', ClaudeLogo],
  ['openai', OpenAILogo],
  ['google', GeminiLogo],
  ['openrouter', OpenRouterLogo],
  ['built-in', RehearsalMark],
]);

/** The logo of a model provider, or nothing if the provider has none. */
export function ProviderLogo({ provider, size }: { provider?: string | null; size?: number }) {
  const Logo = providerMarks.get(provider ?? '');
  return Logo ? <Logo size={size} /> : null;
}
