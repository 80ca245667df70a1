/*
 * Publishes the appearance factory under the name that `startAppearance` reads from `page`, and
 * declares its type.
 */
import {publish} from '../../shared/page-scope.ts';
import {createAppearance} from '../active/appearance/appearance-controller.ts';

declare global {
  interface PageNames {
    OstrelAppearance: {create: typeof createAppearance};
  }
}

publish({OstrelAppearance: {create: createAppearance}});
