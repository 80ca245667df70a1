/*
 * Loads the English texts during parsing; the callback lets closed storage throw where it is
 * caught.
 */
import {writeEnglishTable} from './english-table.ts';

writeEnglishTable(document, () => localStorage.getItem('kx-passenger-language'));
