export { executeExternalCliTurn, forgetAcpClient } from './turn';
