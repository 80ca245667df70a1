/*
 * Shares the reason picker with the page's other scripts.
 */
import {publish} from '../page-scope.ts';
import {OperationReasonPicker} from './operation-reason-picker.ts';

publish({OperationReasonPicker});
