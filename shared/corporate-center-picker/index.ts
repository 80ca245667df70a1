/*
 * Hands both corporate mount functions to `publish` in one call.
 */
import {publish} from '../page-scope.ts';
import {mountCorporateCenterPicker} from './corporate-center-picker.ts';
import {mountOrderCorporatePayment} from './order-payment.ts';

publish({mountCorporateCenterPicker, mountOrderCorporatePayment});
