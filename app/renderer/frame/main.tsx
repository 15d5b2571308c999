import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import '../styles/index.css';
import './page-loading.css';
import { ignoreKeysDuringTextComposition } from '../kit/input-method-keys';
import { runWhenIdle } from '../kit/run-when-idle';
import { initAnalytics } from '../services/analytics/analytics';
import { preloadSettingsPage } from './loaded-settings-page';
import { AppRoot } from './root';

initAnalytics();
ignoreKeysDuringTextComposition();

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <AppRoot />
    </StrictMode>,
  );
}

// Loads the font for code in advance. Otherwise the whole page would be laid out again when the first code appears.
setTimeout(() => runWhenIdle(() => void document.fonts.load('1em "JetBrains Mono Variable"')), 500);
setTimeout(() => runWhenIdle(preloadSettingsPage), 3000);
