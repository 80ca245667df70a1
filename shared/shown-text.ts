import {page} from './page-scope.ts';

/**
 * Whether an element says this already, be it in English. What is written again is read out again, so a text that is
 * painted often is written only when it differs.
 */
export function says(element: Element, text: string): boolean {
  const shown = element.textContent;
  return shown === text || shown === page.OstrelPassengerLocale?.t(text);
}
