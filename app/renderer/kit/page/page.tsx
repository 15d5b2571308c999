/*
 * Builds the sample page and mounts it into the document. The chapters table drives both the
 * contents list and the articles, so the two can't drift apart. ThemeRoot wraps everything that
 * uses the theme, and one Toaster next to the page serves the toasts raised in its samples.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { type ThemeMode, ThemeRoot, Toaster, useTheme } from '..';
import '../../styles/index.css';
import { ControlSamples } from './controls';
import { ToastAndBannerSamples } from './feedback';
import { FormSamples } from './forms';
import { LoadingIndicatorSamples } from './loading';
import { LogoAndIconSamples } from './marks';
import { MenuSamples } from './menus';
import { OverlaySamples } from './overlays';
import './page.css';
import { AvatarSamples } from './people';
import { TabComponentSamples } from './tab-rows';
import { DesignTokenSamples } from './tokens';

/**
 * Each key is the heading, the link text and, through idOf, the anchor. The order here is the
 * order on the page.
 */
const chapters = {
  Tokens: DesignTokenSamples,
  Controls: ControlSamples,
  Forms: FormSamples,
  Menus: MenuSamples,
  Overlays: OverlaySamples,
  Tabs: TabComponentSamples,
  Feedback: ToastAndBannerSamples,
  Loading: LoadingIndicatorSamples,
  People: AvatarSamples,
  Marks: LogoAndIconSamples,
};

/**
 * Used for the link and for the article's id, which must agree: 'Tokens' gives '#tokens' and
 * 'tokens'. Keys that differ only in case would collide.
 */
const idOf = (chapter: string) => chapter.toLowerCase();

/**
 * Has to be rendered below ThemeRoot. The option values must be valid ThemeMode names, since the
 * cast is not checked at run time.
 */
function ThemeChoice() {
  const { themeMode, setThemeMode } = useTheme();
  return (
    <select
      aria-label="Theme"
      className="theme-choice"
      value={themeMode}
      onChange={(event) => setThemeMode(event.target.value as ThemeMode)}
    >
      <option value="light">Light</option>
      <option value="dark">Dark</option>
      <option value="system">System</option>
    </select>
  );
}

/** The page that shows samples of all components. */
function Page() {
  return (
    <div className="page">
      <nav className="page__contents" aria-label="Contents">
        <h1>Interface kit</h1>
        {Object.keys(chapters).map((chapter) => (
          <a key={chapter} href={`#${idOf(chapter)}`}>
            {chapter}
          </a>
        ))}
        <ThemeChoice />
      </nav>
      <main className="page__chapters">
        {Object.entries(chapters).map(([chapter, Chapter]) => (
          <article key={chapter} id={idOf(chapter)}>
            <h2>{chapter}</h2>
            <Chapter />
          </article>
        ))}
      </main>
    </div>
  );
}

const root = document.getElementById('root');
// getElementById returns null when the element is absent; in that case nothing is rendered and no
// error is thrown.
if (root) {
  createRoot(root).render(
    <StrictMode>
      <ThemeRoot>
        <Page />
        <Toaster position="bottom-right" />
      </ThemeRoot>
    </StrictMode>,
  );
}
