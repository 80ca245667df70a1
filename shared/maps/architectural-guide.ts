export {createArchitecturalGuide} from '../../passenger/architectural-guide/architectural-guide.ts';
