import { configure } from '@testing-library/react';
import { PATIENCE_MS } from '../../tests/patience';

configure({ asyncUtilTimeout: PATIENCE_MS });
