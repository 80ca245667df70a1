/**
 * Only those who read English load the English texts. A script that the parser meets in the document keeps its turn
 * among the page's own, so the first screen is English from its first frame.
 */
export function writeEnglishTable(document: Document, storedLanguage: () => string | null): void {
  try {
    if (storedLanguage() !== 'en') return;
  } catch {
    return; // the browser keeps its storage closed, and the page is Bulgarian
  }
  const {assetVersion = ''} = document.documentElement.dataset;
  document.write(`<script defer src="/passenger-english.js?v=${assetVersion}"></script>`);
}
