/*
 * Answers STUN binding requests over UDP with the sender's own IPv4 address and port, and ignores
 * other messages.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';

const [BINDING_REQUEST, BINDING_SUCCESS, XOR_MAPPED_ADDRESS] = [0x0001, 0x0101, 0x0020];
const HEADER = 20;
const COOKIE = 0x2112a442;

/** Tells a client from which address it asks (RFC 8489). On this computer only. Port 0 takes any free one. */
export async function startStun(port = 0, host = '127.0.0.1') {
  const socket = createSocket('udp4');
  socket.on('message', (request, from) => {
    if (request.length < HEADER || request.readUInt16BE(0) !== BINDING_REQUEST) return;
    const answer = Buffer.alloc(HEADER + 12);
    answer.writeUInt16BE(BINDING_SUCCESS, 0);
    // The length leaves out the 20 header bytes: 4 for the attribute's head and 8 for its value.
    answer.writeUInt16BE(12, 2);
    request.copy(answer, 4, 4, HEADER); // cookie and transaction
    answer.writeUInt16BE(XOR_MAPPED_ADDRESS, HEADER);
    answer.writeUInt16BE(8, HEADER + 2);
    answer.writeUInt16BE(1, HEADER + 4); // IPv4
    // The port is mixed with the cookie's upper half: 50000 is 0xC350, and with 0x2112 it gives
    // 0xE242.
    answer.writeUInt16BE(from.port ^ (COOKIE >>> 16), HEADER + 6);
    const address = from.address.split('.').reduce((sum, part) => sum * 256 + Number(part), 0);
    // XOR yields a signed number, and writeUInt32BE throws on a negative one; the shift makes it
    // unsigned.
    answer.writeUInt32BE((address ^ COOKIE) >>> 0, HEADER + 8);
    socket.send(answer, from.port, from.address);
  });
  socket.bind(port, host);
  await once(socket, 'listening');
  return {
    url: `stun:${host}:${socket.address().port}`,
    close: () => new Promise<void>((resolve) => void socket.close(resolve)),
  };
}
